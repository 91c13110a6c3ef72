import {
  anything,
  filledText,
  from,
  isRecord,
  list,
  oneOf,
  optional,
  or,
  record,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import { LocalServerError, httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";

type Line = Pick<LocalServerClient, "rawFetch">;
const BASE = "/api/v1/apps/admin/platform-actions";
const TIMEOUT_MS = 10_000;
const words = or(text(1_000_000), "");

/** What isn't clearly harmless can't be taken back. */
export const isIrreversiblePlatformAction = (value: unknown): boolean => Boolean(value);

const pending = record({
  id: filledText(512),
  kind: or(oneOf("grant"), "confirm"),
  app: filledText(512),
  action: filledText(10_000),
  requestId: from("request_id", words),
  params: from("params", (value: unknown) => value ?? null),
  summary: words,
  status: (value) => (typeof value === "string" && value) || "open",
  expiresAt: from("expires_at", words),
  createdAt: from("created_at", words),
  irreversible: isIrreversiblePlatformAction,
  via: optional(oneOf("lan_guest", "agent")),
});
/** Something that an app wants to do in the owner's name, and may only do when he allows it. */
export type AppPlatformPending = ReadBy<typeof pending>;
export type PlatformDecision = "allow_once" | "always" | "deny";

export const parseAppPlatformPending = (raw: unknown): AppPlatformPending | undefined => pending(raw);

/** The open requests of one app, or of all. */
export async function listAppPlatformPending(client: LocalServerClient, app?: string): Promise<AppPlatformPending[]> {
  const filter = app === undefined ? "" : `&app=${encodeURIComponent(app)}`;
  const answer = await client.rawFetch({
    path: `${BASE}/pending?status=open${filter}`,
    timeoutMs: TIMEOUT_MS,
    withAuth: true,
  });
  const rows = list(anything, 2000)(isRecord(answer) ? answer["pending"] : undefined) ?? [];
  return rows.flatMap((row) => parseAppPlatformPending(row) ?? []).filter(({ status }) => status === "open");
}

export async function decideAppPlatformPending(
  client: LocalServerClient,
  id: string,
  decision: PlatformDecision,
): Promise<void> {
  await client.rawFetch({
    path: `${BASE}/pending/${encodeURIComponent(id)}/decide`,
    method: "POST",
    body: { decision },
    timeoutMs: TIMEOUT_MS,
    withAuth: true,
  });
}

const grant = record({ id: filledText(512), app: filledText(512), action: filledText(10_000) });
/** Something that an app may always do. */
export type AppPlatformGrant = ReadBy<typeof grant>;

export async function listAppPlatformGrants(client: Line, app: string): Promise<AppPlatformGrant[]> {
  const answer = await client.rawFetch({ path: `${BASE}/grants`, timeoutMs: TIMEOUT_MS, withAuth: true });
  const grants = list(grant, 2000)(isRecord(answer) ? (answer["grants"] ?? []) : undefined);
  // An answer that can't be read must not look as if nothing were allowed.
  if (!grants) throw new Error("unexpected platform grants response shape");
  return grants.filter((one) => one.app === app);
}

export async function revokeAppPlatformGrant(client: Line, id: string): Promise<void> {
  const path = `${BASE}/grants/${encodeURIComponent(id)}`;
  await client.rawFetch({ path, method: "DELETE", timeoutMs: TIMEOUT_MS, withAuth: true });
}

/**
 * The device knows apps by their names alone. What one of them was always allowed to do would be allowed to whatever has its
 * name next. False while something may still be allowed.
 */
export async function revokeAppGrants(client: Line, app: string): Promise<boolean> {
  // Older devices have none, and one may have been taken back elsewhere.
  const unlessMissing = (error: unknown) => {
    if (httpStatusOf(error) !== 404) throw error;
  };
  try {
    const grants = (await listAppPlatformGrants(client, app).catch(unlessMissing)) ?? [];
    await Promise.all(grants.map(({ id }) => revokeAppPlatformGrant(client, id).catch(unlessMissing)));
    return true;
  } catch (error) {
    console.warn("[apps] what an app was allowed couldn't be taken back:", error);
    return false;
  }
}

const GONE = new Set(["not_found", "expired", "already_decided", "cancelled"]);

export type AppPlatformListFailure = "unsupported" | "unavailable" | "failed";
export type AppPlatformWriteFailure = "alwaysNotAllowed" | "gone" | "forbidden" | "failed";

export function classifyAppPlatformError(error: unknown, operation: "list"): AppPlatformListFailure;
export function classifyAppPlatformError(error: unknown, operation: "write"): AppPlatformWriteFailure;
export function classifyAppPlatformError(
  error: unknown,
  operation: "list" | "write",
): AppPlatformListFailure | AppPlatformWriteFailure {
  const code = error instanceof LocalServerError ? error.errorCode : undefined;
  const status = httpStatusOf(error);
  if (operation === "list") {
    if (status === 404) return "unsupported";
    const isAway = status === 403 || status === 503 || code === "forbidden" || code === "service_unavailable";
    return isAway ? "unavailable" : "failed";
  }
  if (code === "always_not_allowed") return "alwaysNotAllowed";
  if (code !== undefined) return GONE.has(code) ? "gone" : code === "forbidden" ? "forbidden" : "failed";
  if (status === 403) return "forbidden";
  return status === 404 || status === 409 || status === 410 ? "gone" : "failed";
}

export type PlatformActionParam = { source: "path" | "body" | "query" | ""; key: string; value: unknown };
const SECTIONS = ["path", "body", "query"] as const;

/**
 * All that goes along with the action, one value a line. What is changed comes first, then what is written there: no
 * number of other values can push that out of view.
 */
export function listPlatformActionParams(params: unknown): PlatformActionParam[] {
  if (params === null || params === undefined) return [];
  if (!isRecord(params)) return [{ source: "", key: "", value: params }];
  const membersOf = (members: Record<string, unknown>, source: PlatformActionParam["source"]) =>
    Object.entries(members).flatMap(([key, value]) => (value === undefined ? [] : [{ source, key, value }]));
  const keys = Object.keys(params);
  if (!keys.length || !keys.every((key) => (SECTIONS as readonly string[]).includes(key))) return membersOf(params, "");
  return SECTIONS.flatMap((source) => {
    const section = params[source];
    if (section === undefined || section === null) return [];
    return isRecord(section) ? membersOf(section, source) : [{ source, key: "", value: section }];
  });
}

const timeOf = (value: string) => {
  const time = Date.parse(value);
  return Number.isNaN(time) ? Infinity : time;
};
const compare = (a: number, b: number) => (a === b ? 0 : a < b ? -1 : 1);

/** The most urgent first. What is on screen stays there, whatever comes in. */
export function orderPending(all: readonly AppPlatformPending[], pinnedId?: string): AppPlatformPending[] {
  const ordered = all.toSorted(
    (a, b) => compare(timeOf(a.expiresAt), timeOf(b.expiresAt)) || compare(timeOf(a.createdAt), timeOf(b.createdAt)),
  );
  const pinned = ordered.find(({ id }) => id === pinnedId);
  return pinned ? [pinned, ...ordered.filter((one) => one !== pinned)] : ordered;
}
