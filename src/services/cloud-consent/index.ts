import { flag, isRecord, nullable, optional, or, readJson, record, text, type ReadBy } from "#shared/readers.ts";
import { qcapFetch } from "#src/utils/qcap/index.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { ensureAiCloudSession, getAiAccessTokenOptional } from "../account/index.ts";

const CLOUD = "/api/vorn/v1/cloud";
const CLOUD_AUTH_TIMEOUT_MS = 15_000;
export const AGREEMENT_TYPE = "cloud_model";

const word = optional(text(400));
const time = or(nullable(text(64)), null);
const payload = record({
  authorized: flag,
  authorization_status: word,
  agreement_required: optional(flag),
  agreement_type: word,
  agreement_version: word,
  current_agreement_version: word,
  authorized_at: time,
  revoked_at: time,
  updated_at: time,
  success: optional(flag),
});

/** Whether the account's owner lets models of the cloud answer, and to which agreement they have said yes. */
export type CloudAuthorizationStatus = Required<Omit<ReadBy<typeof payload>, "success">> & { success?: boolean };

export function normalizeAuthorizationStatus(answer: unknown): CloudAuthorizationStatus {
  const read = payload(answer);
  if (!read) throw new Error("cloud authorization response missing authorized");
  const { authorized, agreement_version = "", current_agreement_version = agreement_version } = read;
  const isOutdated =
    authorized &&
    agreement_version !== "" &&
    current_agreement_version !== "" &&
    agreement_version !== current_agreement_version;
  return {
    ...read,
    authorization_status: isOutdated
      ? "agreement_outdated"
      : (read.authorization_status ?? (authorized ? "authorized" : "missing")),
    agreement_required: isOutdated || (read.agreement_required ?? !authorized),
    agreement_type: read.agreement_type ?? AGREEMENT_TYPE,
    agreement_version,
    current_agreement_version,
  };
}

/** Only a yes to what holds today counts. */
export const isCloudAuthorizationUsable = ({ authorized, authorization_status }: CloudAuthorizationStatus): boolean =>
  authorized && authorization_status !== "agreement_outdated" && authorization_status !== "missing";

async function ask(method: string, path: string, body?: Record<string, unknown>): Promise<CloudAuthorizationStatus> {
  const { check } = standingNow();
  let token = await getAiAccessTokenOptional();
  if (!token && (await ensureAiCloudSession())) token = await getAiAccessTokenOptional();
  const response = await qcapFetch(method, CLOUD + path, {
    headers: {
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(body && { "Content-Type": "application/json" }),
    },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(CLOUD_AUTH_TIMEOUT_MS),
    // To say yes or no twice changes nothing.
    repeatable: true,
  });
  const answer = await response.text().catch(() => "");
  check();
  if (!response.ok) throw new Error(`${path} ${response.status}: ${answer.slice(0, 200)}`);
  const read = readJson(answer, (value) => value);
  if (!isRecord(read) || !("code" in read)) return normalizeAuthorizationStatus(read);
  if (read["code"] !== "ok") {
    const why = [read["code"], read["reason"], read["request_id"]].filter((one) => typeof one === "string").join(" ");
    throw new Error(`${path} envelope error: ${why || "non-ok code"}`);
  }
  return normalizeAuthorizationStatus(read["data"]);
}

const told = ({ success, authorized, authorization_status }: CloudAuthorizationStatus) =>
  `success=${success} authorized=${authorized} status=${authorization_status}`;

export const readCloudAuthorization = (): Promise<CloudAuthorizationStatus> => ask("GET", "/authorization-status");

/** Says yes to this version. When a newer one holds by now, the answer tells so and the user has to be asked again. */
export async function grantCloudAuthorization(agreementVersion: string): Promise<CloudAuthorizationStatus> {
  const body = { agreement_version: agreementVersion, agreement_type: AGREEMENT_TYPE };
  const status = await ask("POST", "/authorize", body);
  const isNewer = status.authorization_status === "agreement_outdated" && status.current_agreement_version !== "";
  if (isNewer || (status.success !== false && isCloudAuthorizationUsable(status))) return status;
  throw new Error(`/authorize not granted: ${told(status)}`);
}

export async function revokeCloudAuthorization(reason = "user_toggle_off"): Promise<CloudAuthorizationStatus> {
  const status = await ask("POST", "/revoke-authorize", { reason });
  if (status.success !== false && !status.authorized) return status;
  throw new Error(`/revoke-authorize not revoked: ${told(status)}`);
}
