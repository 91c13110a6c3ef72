import { CLOUD_MODELS_PATH, CLOUD_USER_CONFIG_PATH } from "#shared/cloud-protocol.ts";
import { anything, count, isRecord, list, mapped, optional, readJson, record, text } from "#shared/readers.ts";
import { qcapFetch } from "#src/utils/qcap/index.ts";
import { ensureAiCloudSession, getAiAccessTokenOptional } from "../account/index.ts";

const TIMEOUT_MS = 10_000;
const DEFAULT_MODEL_KEY = "default_model_id";

/** The cloud's own models, lowest tier first. */
export const CLOUD_DEFAULT_MODEL_IDS: readonly string[] = ["lite", "pro", "max"];
export const isCloudDefaultModelId = (id: string): boolean => CLOUD_DEFAULT_MODEL_IDS.includes(id);

/** The account may not use the cloud's models. */
export class CloudModelsAuthRejectedError extends Error {
  override readonly name = "CloudModelsAuthRejectedError";
  readonly status: number;

  constructor(status: number) {
    super(`${CLOUD_MODELS_PATH} ${status}`);
    this.status = status;
  }
}

const catalogRow = mapped(
  record({ id: text(512), display_name: optional(text(512)), context_length: optional(count) }),
  ({ id, display_name = "", context_length = 0 }) =>
    id.trim()
      ? {
          id: id.trim(),
          displayName: display_name.trim() || id.trim(),
          ...(context_length > 0 && { contextLength: context_length }),
        }
      : undefined,
);

/** The models that the account may use through the cloud. */
export async function fetchCloudModels() {
  const answer = await ask(CLOUD_MODELS_PATH);
  const rows = [answer, isRecord(answer) && answer["data"], isRecord(answer) && answer["models"]].find(Array.isArray);
  const models = list(catalogRow)(rows);
  if (!models) throw new Error(`${CLOUD_MODELS_PATH} malformed response: no models array`);
  return models;
}
export type CloudModel = Awaited<ReturnType<typeof fetchCloudModels>>[number];

/** What the account has set in the cloud; all of it without keys. */
export async function fetchCloudUserConfig(keys: readonly string[] = []): Promise<Record<string, unknown>> {
  const answer = await ask(CLOUD_USER_CONFIG_PATH, keys.length ? { keys: keys.join(",") } : {});
  return isRecord(answer) ? answer : {};
}

/** The one of its own models with which the cloud answers when the user hasn't chosen any. */
export async function fetchCloudDefaultModelId(): Promise<string> {
  const { [DEFAULT_MODEL_KEY]: chosen, model_id: older } = await fetchCloudUserConfig([DEFAULT_MODEL_KEY, "model_id"]);
  const id = text(512)(chosen) ?? text(512)(older);
  if (id === undefined || !isCloudDefaultModelId(id)) throw new Error(`cloud user-config missing ${DEFAULT_MODEL_KEY}`);
  return id;
}

async function ask(path: string, query: Record<string, string> = {}): Promise<unknown> {
  if (!(await ensureAiCloudSession())) throw new Error(`${path} skipped: no ai-cloud session`);
  const response = await qcapFetch("GET", path, {
    query,
    headers: { Authorization: `Bearer ${(await getAiAccessTokenOptional()) ?? ""}` },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const body = await response.text().catch(() => "");
  if (path === CLOUD_MODELS_PATH && [401, 403].includes(response.status))
    throw new CloudModelsAuthRejectedError(response.status);
  if (!response.ok) throw new Error(`${path} ${response.status}: ${body.slice(0, 200)}`);
  return payloadOf(path, readJson(body, anything));
}

/** Answers come with the gateway's envelope or without. */
function payloadOf(path: string, answer: unknown): unknown {
  if (!isRecord(answer) || !("code" in answer)) return answer;
  if (answer["code"] === "ok") return answer["data"];
  const why = [answer["code"], answer["reason"], answer["request_id"]].filter((word) => text(512)(word));
  throw new Error(`${path} envelope error: ${why.join(" ") || "non-ok code"}`);
}
