import {
  finite,
  flag,
  isRecord,
  oneOf,
  openRecord,
  optional,
  or,
  record,
  text,
  within,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { joinedUrl } from "../device-address.ts";
import { call, type CallLimits, domain, path } from "../device-call.ts";
import { LocalServerError } from "../errors.ts";
import { isMissingRouteError } from "../missing-route.ts";
import { isTrue, truncatedCount } from "./readers.ts";

/** The device has no browser for its agents. */
export class LocalBrowserNotSupportedError extends Error {
  override readonly name = "LocalBrowserNotSupportedError";
}

export type BrowserFailure = "page_closed" | "view_expired" | "busy" | "component_required";

export class LocalBrowserOperationError extends Error {
  override readonly name = "LocalBrowserOperationError";
  readonly reason: BrowserFailure;
  /** What has to be installed on the device first. */
  readonly componentId: string | undefined;

  constructor(reason: BrowserFailure, componentId?: string) {
    super(`browser: ${reason}`);
    this.reason = reason;
    this.componentId = componentId;
  }
}

const word = optional(text(8192));
const runtimeState = optional(openRecord({}));

/**
 * What the browser can do, in any of the ways in which devices say it. Undefined when the device says nothing, which is
 * something else than an empty list.
 */
export function normalizeCapabilities(status: Record<string, unknown>): string[] | undefined {
  const { capabilities, modes, manual_supported: manual, takeover_supported: takeover } = status;
  const lists = [capabilities, modes].filter((value) => Array.isArray(value));
  const named = isRecord(capabilities) ? Object.keys(capabilities).filter((name) => capabilities[name] === true) : [];
  const isSaid =
    lists.length > 0 || isRecord(capabilities) || typeof manual === "boolean" || typeof takeover === "boolean";
  if (!isSaid) return undefined;
  const tokens = [...lists.flat(), ...named]
    .filter((token) => typeof token === "string")
    .map((token) => token.trim())
    .filter(Boolean);
  return [...new Set([...tokens, ...(manual === true ? ["manual"] : []), ...(takeover === true ? ["takeover"] : [])])];
}

const statusFields = record({
  enabled: isTrue,
  available: isTrue,
  engine: word,
  browser_connected: optional(flag),
  browser_running: optional(flag),
  active_tabs: optional(truncatedCount),
  active_sessions: optional(truncatedCount),
  runtime_state: runtimeState,
  error: word,
  component_id: word,
});
export type DeviceBrowserStatus = ReadBy<typeof statusFields> & { capabilities?: string[] };

const browserStatus: Reader<DeviceBrowserStatus> = (value) => {
  const answer = isRecord(value) ? value : {};
  const capabilities = normalizeCapabilities(answer);
  const fields = statusFields(answer);
  return fields && { ...fields, ...(capabilities && { capabilities }) };
};

const side = within(100, 4000);
/** How the live picture of a page lies in its window. */
export const normalizeBrowserView = record({
  viewport: record({ width: side, height: side }),
  page_zoom: (value) => ((finite(value) ?? 0) >= 0.3 && (value as number) <= 3 ? (value as number) : undefined),
  zoom_mode: oneOf("auto", "manual"),
  fit_state: optional(oneOf("preparing", "failed")),
});
export type DeviceBrowserView = ReadBy<typeof normalizeBrowserView>;

const session = record({
  id: or(text(512), ""),
  view: optional(normalizeBrowserView),
  /** "stopped" and "complete" mean that it is over. */
  status: word,
  site_id: or(text(512), ""),
  site_name: word,
  profile_id: or(text(512), ""),
  live_url: word,
  viewer_url: word,
  timeout_at: word,
  started_at: word,
  finished_at: word,
  recording_url: word,
  mode: word,
  runtime_state: runtimeState,
  control: optional(openRecord({})),
  browser_session_id: word,
  tab_id: word,
  agent_id: word,
  hostname: word,
});
export type DeviceBrowserSession = ReadBy<typeof session>;

const browserSession: Reader<DeviceBrowserSession> = (value) => {
  const answer = isRecord(value) ? value : {};
  return session({ ...answer, control: isRecord(answer["control_v2"]) ? answer["control_v2"] : answer["control"] });
};

const REASONS: Record<string, BrowserFailure> = {
  browser_page_closed: "page_closed",
  browser_view_expired: "view_expired",
  browser_view_busy: "busy",
  component_required: "component_required",
};
const BUSY_DETAIL = "live view is busy";

function browserFailure(error: unknown): unknown {
  if (!(error instanceof LocalServerError) || !isRecord(error.data)) return error;
  const { error: code, detail, component_id: component } = error.data;
  const reason = typeof code === "string" && Object.hasOwn(REASONS, code) ? REASONS[code] : undefined;
  if (reason)
    return new LocalBrowserOperationError(
      reason,
      reason === "component_required" && typeof component === "string" ? component : undefined,
    );
  if (typeof detail !== "string") return error;
  if (detail === BUSY_DETAIL) return new LocalBrowserOperationError("busy");
  return new LocalServerError(error.code, detail, error.data, error.httpStatus, error.errorType);
}

const SESSIONS = "/api/v1/browser/sessions";
const reading = { reads: browserSession, failure: browserFailure };

const calls = domain({
  getBrowserStatus: () =>
    call("GET", "/api/v1/browser/status", {
      reads: browserStatus,
      failure: (error) => (isMissingRouteError(error) ? new LocalBrowserNotSupportedError() : browserFailure(error)),
    }),
  createBrowserSession: (input: Record<string, unknown>) =>
    call("POST", SESSIONS, { ...reading, body: input, timeoutMs: 30_000 }),
  getBrowserSession: (sessionId: string, limits?: CallLimits) =>
    call("GET", SESSIONS + path`/${sessionId}`, { ...limits, ...reading }),
  stopBrowserSession: (sessionId: string, limits?: CallLimits) =>
    call("POST", SESSIONS + path`/${sessionId}/stop`, { ...limits, ...reading }),
});

/** The browser that runs on the device for its agents. */
export function createBrowserDomain(core: LocalServerCore) {
  const { createBrowserSession, getBrowserSession, ...others } = calls(core);
  const reachable = (session: DeviceBrowserSession): DeviceBrowserSession => {
    const result = { ...session };
    for (const name of ["live_url", "viewer_url"] as const) {
      const address = session[name];
      if (address?.startsWith("/")) result[name] = joinedUrl(core.baseUrl, address);
    }
    return result;
  };
  return {
    ...others,
    createBrowserSession: async (...input: Parameters<typeof createBrowserSession>) =>
      reachable(await createBrowserSession(...input)),
    getBrowserSession: async (...input: Parameters<typeof getBrowserSession>) =>
      reachable(await getBrowserSession(...input)),
  };
}
