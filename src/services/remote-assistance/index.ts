import { filledText, flag, isRecord, optional, or, record, text, type ReadBy } from "#shared/readers.ts";
import { AuthProxyError, vornAuthedQcapJSON } from "../account/index.ts";

const session = record({
  session_id: optional(filledText(512)),
  status: filledText(64),
  created_at: optional(text(64)),
  expires_at: optional(text(64)),
  auth_code: optional(text(256)),
  auth_code_masked: optional(text(256)),
  sudo_enabled: or(flag, false),
});
/** A door through which the makers' support reaches a device for some hours, with a code that the user tells them. */
export type RemoteAssistanceSession = ReadBy<typeof session>;

const HOUR = 3_600_000;
export const DURATION_MS = { "1h": HOUR, "3h": 3 * HOUR, "8h": 8 * HOUR, "30h": 30 * HOUR } as const;
export type RemoteAssistanceDuration = keyof typeof DURATION_MS;
export const REMOTE_ASSISTANCE_DURATIONS = Object.keys(DURATION_MS) as RemoteAssistanceDuration[];

type Request = (method: string, path: string, body?: unknown) => Promise<unknown>;

function unwrapEnvelope(answer: unknown): RemoteAssistanceSession {
  const inside = isRecord(answer) && isRecord(answer["data"]) ? answer["data"] : answer;
  return session(inside) ?? { status: "disabled", sudo_enabled: false };
}

export const isRemoteAssistanceNotFound = (error: unknown): boolean =>
  error instanceof AuthProxyError && error.status === 404;
export const isRemoteAssistanceAlreadyEnabled = (error: unknown): boolean =>
  error instanceof AuthProxyError && error.reason.toLowerCase() === "already_enabled";

/** The cloud may have done what was asked, though nobody here heard of it. */
export const isRemoteAssistanceUnclear = (error: unknown): boolean =>
  !(error instanceof AuthProxyError) || error.mayHaveRun || error.status >= 500;

const pathOf = (deviceSn: string) => `/agent/v1/api/devices/${encodeURIComponent(deviceSn)}/remote-assistance/session`;

export const createRemoteAssistanceClient = (request: Request) => ({
  async status(deviceSn: string): Promise<RemoteAssistanceSession> {
    const sn = deviceSn.trim();
    return sn ? unwrapEnvelope(await request("GET", pathOf(sn))) : { status: "disabled", sudo_enabled: false };
  },
  async create(deviceSn: string, duration: RemoteAssistanceDuration = "1h", sudo = false) {
    const sn = deviceSn.trim();
    if (!sn) throw new Error("REMOTE_ASSIST_DEVICE_SN_REQUIRED");
    return unwrapEnvelope(await request("POST", pathOf(sn), { duration, sudo_enabled: sudo }));
  },
  /** One that the cloud doesn't know any more is closed. */
  async revoke(deviceSn: string, sessionId: string): Promise<RemoteAssistanceSession> {
    const [sn, id] = [deviceSn.trim(), sessionId.trim()];
    if (!sn || !id) throw new Error("REMOTE_ASSIST_SESSION_REQUIRED");
    try {
      return unwrapEnvelope(await request("DELETE", `${pathOf(sn)}/${encodeURIComponent(id)}`));
    } catch (error) {
      if (!isRemoteAssistanceNotFound(error)) throw error;
      return { session_id: id, status: "revoked", sudo_enabled: false };
    }
  },
});

export const remoteAssistance = createRemoteAssistanceClient((method, path, body) =>
  vornAuthedQcapJSON(method, path, body === undefined ? {} : { body: body }),
);

/** Closes the door for good, if there is one that is open. Fails as long as that isn't sure. */
export async function closeRemoteAssistance(deviceSn: string): Promise<void> {
  const found = await remoteAssistance.status(deviceSn).catch((error: unknown) => {
    if (isRemoteAssistanceUnclear(error)) throw error;
    return undefined;
  });
  if (found?.session_id && isActiveRemoteAssistanceStatus(found.status))
    await remoteAssistance.revoke(deviceSn, found.session_id);
}

const ACTIVE = new Set(["pending", "active"]);
export const isActiveRemoteAssistanceStatus = (status: string): boolean => ACTIVE.has(status);

/** The session at a time of the cloud's clock. A code goes with the door that it opens. */
export function expireRemoteAssistance(of: RemoteAssistanceSession, now: number): RemoteAssistanceSession {
  const { auth_code: _code, auth_code_masked: _masked, ...closed } = of;
  if (!isActiveRemoteAssistanceStatus(of.status)) return closed;
  return Date.parse(of.expires_at ?? "") <= now ? { ...closed, status: "expired" } : of;
}

/** The offered length that is nearest to the session's own. */
export function durationFromSession(of: RemoteAssistanceSession, now: number): RemoteAssistanceDuration {
  const end = Date.parse(of.expires_at ?? "");
  const length = end - (Date.parse(of.created_at ?? "") || now);
  if (!(length > 0)) return "1h";
  return REMOTE_ASSISTANCE_DURATIONS.find((duration) => DURATION_MS[duration] >= length) ?? "30h";
}

/** What support wants to know of a failure: whether the cloud answered, and with what. */
export function errorDetail(error: unknown): string {
  if (!isRecord(error)) return "";
  const { status, reason, code, message } = error;
  const word = [reason, code].find((one) => typeof one === "string" && one !== "");
  const parts = [typeof status === "number" && `HTTP ${status}`, word].filter(Boolean);
  if (parts.length > 0) return ` (${parts.join(" · ")})`;
  return typeof message === "string" && message ? ` (${message})` : "";
}
