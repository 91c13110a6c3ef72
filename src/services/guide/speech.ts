import { fromBase64 } from "#shared/base64.ts";
import { desktop } from "#src/utils/desktop.ts";
import { raceWithAbortSignal } from "#src/utils/qcap/index.ts";
import { resolveCloudBaseForQcap, standingNow } from "#src/utils/session/index.ts";
import { getAiAccessTokenOptional } from "../account/index.ts";
import { MAX_SPEECH_BYTES } from "./speech-segments.ts";

const MAX_AUDIO_BYTES = 8 * 1024 * 1024;
const TIMEOUT_MS = 15_000;

export class OnboardingTtsError extends Error {
  override readonly name = "OnboardingTtsError";
  readonly status: number;
  readonly code: string;

  constructor(code: string, status = 0) {
    super(code);
    this.code = code;
    this.status = status;
  }
}

/** Undefined without a cloud. */
export function getOnboardingTtsConfig() {
  const base = resolveCloudBaseForQcap();
  return base === undefined
    ? undefined
    : { url: `${base}/ai/v1/audio/speech`, model: "tts-lite", voice: "tolv", speed: 1 };
}

/** The address of the words as sound. Whoever gets it gives it back with `URL.revokeObjectURL`. */
export async function synthesizeOnboardingSpeech(
  input: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<string> {
  const config = getOnboardingTtsConfig();
  if (!config) throw new OnboardingTtsError("TTS_NOT_CONFIGURED");
  const length = new TextEncoder().encode(input).length;
  if (length === 0 || length > MAX_SPEECH_BYTES) throw new OnboardingTtsError("TTS_INPUT_LENGTH", 400);
  signal?.throwIfAborted();
  const { isOver } = standingNow();
  const requireSameUser = () => {
    if (isOver()) throw new DOMException("Session changed", "AbortError");
  };
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(new OnboardingTtsError("TTS_TIMEOUT", 408)), TIMEOUT_MS);
  const both = signal ? AbortSignal.any([signal, timeout.signal]) : timeout.signal;
  try {
    const token = await raceWithAbortSignal(getAiAccessTokenOptional(), both);
    requireSameUser();
    const { url, model, voice, speed } = config;
    const headers = {
      ...(token && { Authorization: `Bearer ${token}` }),
      "Content-Type": "application/json",
      Accept: "audio/mpeg",
      "X-Request-Id": `onboarding-tts-${crypto.randomUUID()}`,
    };
    const body = JSON.stringify({ model, input, voice, response_format: "mp3", speed });
    const sound = await readAudio(await fetchSpeech(url, body, headers, both), both);
    requireSameUser();
    return URL.createObjectURL(sound);
  } catch (error) {
    if (timeout.signal.aborted) throw timeout.signal.reason;
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

export async function fetchSpeech(
  url: string,
  body: string,
  headers: Record<string, string>,
  signal: AbortSignal,
): Promise<Response> {
  signal.throwIfAborted();
  const host = desktop();
  if (!host?.netFetch) return fetch(url, { method: "POST", headers, body, signal, credentials: "omit" });
  const requestId = crypto.randomUUID();
  const abort = () => host.abortNetFetch?.(requestId);
  signal.addEventListener("abort", abort, { once: true });
  try {
    const wish = {
      url,
      method: "POST",
      headers,
      body,
      requestId,
      responseType: "base64",
      maxBytes: MAX_AUDIO_BYTES,
    } as const;
    const answer = await raceWithAbortSignal(host.netFetch({ ...wish, timeoutMs: TIMEOUT_MS }), signal);
    if (answer.status !== 200) throw new OnboardingTtsError(`HTTP_${answer.status}`, answer.status);
    if (!answer.bodyBase64) throw new OnboardingTtsError("TTS_BINARY_UNSUPPORTED");
    if (answer.bodyBase64.length > Math.ceil(MAX_AUDIO_BYTES / 3) * 4)
      throw new OnboardingTtsError("TTS_AUDIO_TOO_LARGE");
    return new Response(fromBase64(answer.bodyBase64) ?? null, { status: 200, headers: answer.headers });
  } finally {
    signal.removeEventListener("abort", abort);
  }
}

export async function readAudio(response: Response, signal: AbortSignal): Promise<Blob> {
  const { status, headers, body } = response;
  if (status !== 200) throw new OnboardingTtsError(`HTTP_${status}`, status);
  const type = headers.get("content-type") ?? "";
  if (!/^audio\//i.test(type)) throw new OnboardingTtsError("TTS_INVALID_CONTENT_TYPE", 200);
  const tooLarge = () => new OnboardingTtsError("TTS_AUDIO_TOO_LARGE", 200);
  if (Number(headers.get("content-length")) > MAX_AUDIO_BYTES) throw tooLarge();
  const reader = body?.getReader();
  if (!reader) throw new OnboardingTtsError("TTS_EMPTY_AUDIO", 200);
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  try {
    for (;;) {
      const { done, value } = await raceWithAbortSignal(reader.read(), signal);
      if (done) break;
      size += value.length;
      if (size > MAX_AUDIO_BYTES) throw tooLarge();
      chunks.push(value);
    }
  } finally {
    void reader.cancel().catch(() => {});
  }
  if (size === 0) throw new OnboardingTtsError("TTS_EMPTY_AUDIO", 200);
  return new Blob(chunks, { type });
}
