import { filledText, finite, optional, readJson, record, text } from "#shared/readers.ts";
import { httpFetch } from "#src/utils/qcap/index.ts";
import { resolveCloudBaseForQcap } from "#src/utils/session/index.ts";
import { getAiAccessToken, refreshAiAccessToken } from "../account/index.ts";

const PATH = "/ai/v1/audio/transcriptions";
export const MAX_AUDIO_BYTES = 16 * 1024 * 1024;
const STT_TIMEOUT_MS = 60_000;

export type Recording = { blob: Blob; filename?: string; language?: string; signal?: AbortSignal };

const transcript = record({
  // An hour of fast speech fits into a recording.
  text: text(1_000_000),
  language: optional(text(100)),
  duration_ms: optional(finite),
  provider: optional(text(200)),
  model: optional(text(200)),
});
const refusal = record({ error: record({ message: filledText(2000) }) });

/** The cloud has heard it all, and there is no word in it: hearing it once more won't help. */
export class NothingSaidError extends Error {}

/** The words of a recording. The messages of its failures are for logs. */
export async function transcribeChatAudio({ blob, filename = "voice-input.webm", language, signal }: Recording) {
  if (blob.size > MAX_AUDIO_BYTES) throw new Error("Voice input audio must be 16 MB or smaller");
  const base = resolveCloudBaseForQcap();
  if (!base) throw new Error("IAM gateway is not configured");

  const form = new FormData();
  form.append("file", blob, filename);
  if (language) form.append("language", language);
  form.append("model", "stt-lite");
  // The browser writes the form, also for the host, which knows no forms.
  const encoded = new Response(form);
  const contentType = encoded.headers.get("content-type") ?? "multipart/form-data";
  const body = new Uint8Array(await encoded.arrayBuffer());
  const ask = (token: string) => {
    const headers = { Authorization: `Bearer ${token}`, Accept: "application/json", "Content-Type": contentType };
    const limit = AbortSignal.timeout(STT_TIMEOUT_MS);
    return httpFetch(base + PATH, {
      method: "POST",
      headers,
      body,
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
  };
  let answer = await ask(await getAiAccessToken());
  // The cloud can end a token before its time, and the user would try in vain until then.
  if (answer.status === 401) answer = await ask(await refreshAiAccessToken());

  const said = await answer.text().catch(() => "");
  if (!answer.ok) {
    const reason = readJson(said, refusal)?.error.message ?? said.slice(0, 200);
    throw new Error(`${PATH} ${answer.status}: ${reason}`);
  }
  const heard = readJson(said, transcript);
  const nothing = `${PATH} returned empty text`;
  if (!heard) throw new Error(nothing);
  const words = heard.text.trim();
  if (!words) throw new NothingSaidError(nothing);
  return { ...heard, text: words };
}
