import { numeric, isRecord, list, listOrNull, optional, or, record, text, type ReadBy } from "#shared/readers.ts";
import { call, domain, path } from "../device-call.ts";
import { normalizeDraft } from "./app-records.ts";
import { isTrue } from "./readers.ts";

const words = or(text(100_000), "");
const filled = (value: unknown) => text(200)(value)?.trim() || undefined;

/** An app that an agent has made, as the device keeps it. */
const deviceApp = record({
  name: filled,
  display_name: words,
  description: words,
  icon_emoji: words,
  icon_image: words,
  /** With the name it tells one app from another that had the name before. */
  created_at: words,
  deleted_at: words,
  /** "recycled" in the bin. */
  state: or(filled, "unknown"),
  effective_state: words,
  maintenance: isTrue,
  is_pinned: isTrue,
  pinned_at: words,
  owner: optional(filled),
  current_version_id: words,
  /** It asks before it does something in the user's name. */
  platform_actions: isTrue,
  source_gateway_read: isTrue,
  import_contract: optional((value: unknown) => value ?? undefined),
  last_import_success_at: words,
  last_import_result: words,
  last_import_error: words,
});
export type DeviceApp = ReadBy<typeof deviceApp>;

/** Older devices answer the apps alone, and have no drafts. An app mustn't look like one: it could be discarded. */
const appsIn = (answer: unknown) => (isRecord(answer) ? answer["apps"] : answer) ?? [];
const draftsIn = (answer: unknown) => (isRecord(answer) && answer["drafts"]) || [];
const of = (app: string, step = "") => path`/api/v1/apps/${app}` + step;
const logs = (answer: unknown) => (isRecord(answer) ? text(4_000_000)(answer["logs"] ?? "") : undefined);
const usage = record({ items: listOrNull(record({ name: filled, rss_bytes: or(numeric, 0) })) });

type AppChanges = Partial<Pick<DeviceApp, "display_name" | "description" | "icon_emoji" | "icon_image">>;
type Lifecycle = "start" | "stop" | "restart";

/** Apps that live on the device, each under a name of its own. */
export const createAppsDomain = domain({
  listNasApps: () =>
    call("GET", "/api/v1/apps", {
      timeoutMs: 15_000,
      reads: (answer) => list(deviceApp, 2000)(appsIn(answer)),
    }),
  listNasAppDrafts: () =>
    call("GET", "/api/v1/apps", {
      timeoutMs: 15_000,
      reads: (answer) => list(normalizeDraft, 2000)(draftsIn(answer)),
    }),
  updateNasApp: (app: string, changes: AppChanges) => call("PATCH", of(app), { body: changes, reads: deviceApp }),
  deleteNasApp: (app: string) => call("DELETE", of(app)),
  recoverNasApp: (app: string) => call("POST", of(app, "/recover")),
  purgeRecycledNasApp: (app: string) => call("DELETE", path`/api/v1/apps/admin/recycled/${app}`),
  discardNasAppDraft: (id: string) => call("DELETE", path`/api/v1/apps/admin/drafts/${id}`),
  setNasAppPinned: (app: string, pinned: boolean) =>
    call(pinned ? "PUT" : "DELETE", of(app, "/pin"), { reads: deviceApp }),
  setNasAppLifecycle: (app: string, action: Lifecycle) =>
    call("POST", of(app, "/lifecycle"), { body: { action }, timeoutMs: 60_000 }),
  getNasAppLogs: (app: string, lines: number) =>
    call("GET", of(app, `/logs?lines=${lines}`), { reads: logs, changesNothing: true }),
  fetchAppRuntimeUsage: () => call("GET", "/api/v1/apps/admin/usage", { reads: usage }),
});
