import { filledText, finite, flag, from, isRecord, list, optional, or, record, type ReadBy } from "#shared/readers.ts";
import { isQcapHandshakeVerifyFailure } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { badAnswer } from "../auth-proxy-error.ts";
import { vornAuthedQcapJSONWithStatus } from "../gateway-calls.ts";

const SESSIONS = "/api/vorn/v1/me/sessions";
const REVOKE_LIMIT_MS = 15_000;

const word = filledText(400);
const device = record({
  label: optional(word),
  platform: optional(word),
  appVersion: optional(word, "app_version"),
  installId: optional(word, "install_id"),
  model: optional(word),
});
type SessionDevice = NonNullable<ReturnType<typeof device>>;
const accountSession = record({
  id: word,
  /** Which of the cloud's services holds it. */
  source: word,
  application: optional(word),
  clientId: optional(word, "client_id"),
  isCurrent: from("is_current", or(flag, false)),
  device: (value: unknown): SessionDevice => device(value) ?? {},
  ip: optional(word),
  ipMasked: optional(word, "ip_masked"),
  region: optional(word),
  createdAt: optional(word, "created_at"),
  lastActiveAt: optional(word, "last_active_at"),
  expiresAt: optional(word, "expires_at"),
});
/** One sign-in of the account that is still good. */
export type AccountSession = ReadBy<typeof accountSession>;

const source = record({ source: word, ok: or(flag, false), reason: optional(word), message: optional(word) });
export type AccountSessionSource = ReadBy<typeof source>;

const revokeResult = record({
  revokedCount: optional(finite, "revoked"),
  jtiBlocklisted: optional(flag, "jti_blocklisted"),
  /** This client is signed out, too. */
  currentSessionRevoked: optional(flag, "current_session_revoked"),
  /** Not all of the cloud's services could end theirs. */
  partial: optional(flag),
});
export type RevokeResult = ReadBy<typeof revokeResult>;

export class AccountSessionsParseError extends Error {
  override readonly name = "AccountSessionsParseError";
}

export function normalizeSession(raw: unknown): AccountSession {
  if (!isRecord(raw)) throw new AccountSessionsParseError("Invalid session item");
  const read = accountSession(raw);
  if (!read) throw new AccountSessionsParseError("Session is missing required id or source");
  return read;
}

/** What can't be read isn't taken for "all have ended". */
export function normalizeRevokeResult(raw: unknown): RevokeResult {
  const read = revokeResult(isRecord(raw) && isRecord(raw["data"]) ? raw["data"] : raw);
  if (!read) throw badAnswer("", "The answer about ended sign-ins can't be read");
  return read;
}

const ask = async (method: string, path = "", signal?: AbortSignal): Promise<unknown> =>
  (await vornAuthedQcapJSONWithStatus(method, SESSIONS + path, { signal, repeatable: true })).data;

/** One that can't be read fails the list: nobody may believe that it isn't there. */
export async function listAccountSessions(): Promise<{ sessions: AccountSession[]; sources: AccountSessionSource[] }> {
  const answer = await ask("GET");
  const { items, sources } = isRecord(answer) ? answer : {};
  if (!Array.isArray(items)) throw new AccountSessionsParseError("Invalid session list");
  return { sessions: items.map(normalizeSession), sources: list(source)(sources) ?? [] };
}

export const revokeAccountSession = async (id: string): Promise<RevokeResult> =>
  normalizeRevokeResult(await ask("DELETE", `/${encodeURIComponent(id)}`));

/** Ends every sign-in of the account but this one. */
export const revokeOtherAccountSessions = async (): Promise<RevokeResult> =>
  normalizeRevokeResult(await ask("POST", "/bulk/revoke-others", AbortSignal.timeout(REVOKE_LIMIT_MS)));

// --- failures

const IDEMPOTENT_GONE_REASONS = new Set(["SESSION_NOT_FOUND", "SESSION_ALREADY_REVOKED", "SESSION_EXPIRED"]);
const TERMINAL_SESSION_REASONS = new Set([
  "AUTH_TOKEN_REVOKED",
  "AUTH_TOKEN_INVALID",
  "AUTH_TOKEN_EXPIRED",
  "AUTH_TOKEN_MISSING",
  "ACCOUNT_DEACTIVATED",
  "SUBJECT_MISMATCH",
]);
const RETRYABLE_UPSTREAM_REASONS = new Set([
  "UPSTREAM_LOGTO_UNAVAILABLE",
  "UPSTREAM_AUTH_UNAVAILABLE",
  "REDIS_UNAVAILABLE",
  "POSTGRES_UNAVAILABLE",
  "BLOCKLIST_CHECK_FAILED",
]);

export type AccountSessionError = {
  category:
    | "already-gone"
    /** This client's own sign-in is over. */
    | "auth-terminal"
    | "unavailable"
    | "ownership-mismatch"
    | "retryable-upstream"
    | "unknown";
  retryable: boolean;
};

const is = (category: AccountSessionError["category"], retryable = false): AccountSessionError => ({
  category,
  retryable,
});

/** Sorts any failure of the calls above. */
export function normalizeAccountSessionError(error: unknown): AccountSessionError {
  const { status, reason: given } = (isRecord(error) ? error : {}) as { status?: unknown; reason?: unknown };
  const reason = typeof given === "string" ? given.toUpperCase() : "";
  if (status === 404 || IDEMPOTENT_GONE_REASONS.has(reason)) return is("already-gone");
  if (TERMINAL_SESSION_REASONS.has(reason)) return is("auth-terminal");
  if (status === 401 && isQcapHandshakeVerifyFailure(error)) return is("unavailable", true);
  if (status === 401 && !reason) return is("auth-terminal");
  if (reason === "SESSION_OWNERSHIP_MISMATCH") return is("ownership-mismatch");
  if (RETRYABLE_UPSTREAM_REASONS.has(reason)) return is("retryable-upstream", true);
  if (typeof status === "number" && (status === 408 || status === 429 || status >= 500)) return is("unavailable", true);
  // What has no status never got an answer.
  const isTransport =
    error instanceof Error &&
    status === undefined &&
    !(error instanceof AccountSessionsParseError || error instanceof SessionBoundaryError);
  return isTransport ? is("unavailable", true) : is("unknown");
}
