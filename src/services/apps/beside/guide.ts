import { filledText, isRecord, listOrNull, or, record, text } from "#shared/readers.ts";
import { httpStatusOf, isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { addressOf, ask } from "./ask.ts";

const CONNECTOR_STATES = ["connected", "missing", "expired", "not_authorized", "unavailable"] as const;
type ConnectorState = (typeof CONNECTOR_STATES)[number];

export type ConnectionRequest = { kind: "connector" | "channel"; targets: string[] };
export type GuideConnector = { id: string; label: string; state: ConnectorState; request?: ConnectionRequest };
export type GuideRecord = { state: "seen" | "introduced" | ""; reportedMissing: readonly string[] };
/** What an app's agent has told of it so far, and what the app can't do without. */
export type AppGuide = {
  app: { name: string; displayName: string; instance: string; origin: string };
  connectors: GuideConnector[];
  record: GuideRecord;
};

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const idsOf = (value: unknown): string[] =>
  Array.isArray(value) ? [...new Set(value.map(trimmed).filter(Boolean))] : [];

export function connectionRequestOf(value: unknown): ConnectionRequest | undefined {
  if (!isRecord(value)) return undefined;
  const kind = trimmed(value["kind"]);
  const targets = idsOf(value["targets"]).map((target) => target.toLowerCase());
  return (kind === "connector" || kind === "channel") && targets.length
    ? { kind, targets: [...new Set(targets)] }
    : undefined;
}

function connectorOf(value: unknown): GuideConnector | undefined {
  const id = isRecord(value) ? trimmed(value["id"]) : "";
  if (!isRecord(value) || !id) return undefined;
  const state = CONNECTOR_STATES.find((known) => known === value["state"]) ?? "unavailable";
  const request = connectionRequestOf(value["request"]);
  return { id, label: trimmed(value["label"]) || id, state, ...(request && { request }) };
}

const written = record({ state: or(text(64), ""), reported_missing: (value: unknown) => idsOf(value) });

export function normalizeAppGuide(value: unknown): AppGuide | undefined {
  if (!isRecord(value) || !isRecord(value["app"])) return undefined;
  const { app, connectors } = value;
  const kept = written(value["guide"]);
  const instance = trimmed(app["instance"]);
  if (!instance || !kept) return undefined;
  const byId = new Map<string, GuideConnector>();
  for (const row of Array.isArray(connectors) ? connectors : []) {
    const one = connectorOf(row);
    if (one && !byId.has(one.id)) byId.set(one.id, one);
  }
  return {
    app: {
      name: trimmed(app["name"]),
      displayName: trimmed(app["display_name"]),
      instance,
      origin: trimmed(app["origin"]),
    },
    connectors: [...byId.values()],
    record: {
      state: kept.state === "seen" || kept.state === "introduced" ? kept.state : "",
      reportedMissing: kept.reported_missing,
    },
  };
}

/** Undefined for now when the device can't say, null when it never will. */
export async function fetchAppGuide(client: LocalServerClient, app: string): Promise<AppGuide | null | undefined> {
  try {
    return await ask(client, addressOf(app, "/guide"), (answer) => ({ guide: normalizeAppGuide(answer) ?? null })).then(
      ({ guide }) => guide,
    );
  } catch (error) {
    if (isMissingRouteError(error)) return null;
    console.warn("[app-guide] guide read failed:", error);
    return undefined;
  }
}

const answered = record({
  instance: filledText(400),
  guide: record({ state: text(64), reported_missing: listOrNull(text(400)) }),
});

export async function saveAppGuideRecord(
  client: LocalServerClient,
  { app }: AppGuide,
  { state, reportedMissing }: GuideRecord,
): Promise<"saved" | "conflict" | "failed"> {
  const body = { instance: app.instance, state, reported_missing: reportedMissing };
  try {
    await ask(client, addressOf(app.name, "/guide"), answered, { method: "PUT", body });
    return "saved";
  } catch (error) {
    if (httpStatusOf(error) === 409) return "conflict";
    if (!isMissingRouteError(error)) console.warn("[app-guide] guide record save failed:", error);
    return "failed";
  }
}

export const missingConnectorIds = ({ connectors }: AppGuide): string[] =>
  connectors.filter(({ state }) => state !== "connected" && state !== "unavailable").map(({ id }) => id);

export type GuideAction =
  | { kind: "intro"; missing: string[] }
  /** Something is missing that wasn't told yet. */
  | { kind: "recheck"; missing: string[]; ids: string[] }
  /** What was told as missing is there. */
  | { kind: "connected"; missing: string[]; ids: string[]; labels: string[] };

/** What the app's agent should be asked to say now. Only apps from the store speak first. */
export function decideAppGuideAction(guide: AppGuide | undefined, sidebarOpen: boolean): GuideAction | undefined {
  if (guide?.app.origin !== "store") return undefined;
  const missing = missingConnectorIds(guide);
  const { state, reportedMissing } = guide.record;
  if (state !== "introduced") return { kind: "intro", missing };
  const ids = missing.filter((id) => !reportedMissing.includes(id));
  if (ids.length) return { kind: "recheck", missing, ids };
  if (!sidebarOpen) return undefined;
  const there = guide.connectors.filter(({ id, state: now }) => now === "connected" && reportedMissing.includes(id));
  return there.length
    ? { kind: "connected", missing, ids: there.map(({ id }) => id), labels: there.map(({ label }) => label) }
    : undefined;
}

/** What was told stays told until the device says that it is there: a state that flickers tells nobody anything twice. */
export function mergeReportedMissing({ connectors, record: kept }: AppGuide, missingNow: readonly string[]): string[] {
  const isThere = (id: string) => connectors.some((one) => one.id === id && one.state === "connected");
  return [...new Set([...kept.reportedMissing.filter((id) => !isThere(id)), ...missingNow])].toSorted((a, b) =>
    a < b ? -1 : a > b ? 1 : 0,
  );
}

/** After a line that the device has taken. */
export const nextAppGuideRecord = (guide: AppGuide, { missing }: GuideAction): GuideRecord => ({
  state: "introduced",
  reportedMissing: mergeReportedMissing(guide, missing),
});

/** After one that it hasn't, so that nothing opens by itself for the same matter again. Undefined: nothing changes. */
export function handledAppGuideRecord(guide: AppGuide, { kind, missing }: GuideAction): GuideRecord | undefined {
  const before = guide.record;
  if (kind === "connected") return undefined;
  const next: GuideRecord = {
    state: before.state || "seen",
    reportedMissing: kind === "recheck" ? mergeReportedMissing(guide, missing) : before.reportedMissing,
  };
  const isSame =
    next.state === before.state &&
    next.reportedMissing.length === before.reportedMissing.length &&
    next.reportedMissing.every((id) => before.reportedMissing.includes(id));
  return isSame ? undefined : next;
}

/** Fixed for each app and matter: whichever computer says it, the device takes it once. */
export const appGuideIntroClientMsgId = (instance: string): string => `app-guide-intro-${shortHash(instance)}`;
export const appGuideClientMsgId = (instance: string, action: GuideAction): string =>
  action.kind === "intro"
    ? appGuideIntroClientMsgId(instance)
    : `app-guide-${action.kind}-${shortHash(`${instance} ${action.ids.toSorted().join(" ")} ${action.missing.join(" ")}`)}`;
