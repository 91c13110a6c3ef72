import { from, oneOf, optional, record, text, within, type Reader } from "#shared/readers.ts";
import { noBody, type Method } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { appsOf, become, findApp, secret, type SimulatedApp } from "../apps/apps.ts";
import { purgeApp, recoverApp, recycleApp } from "../apps/app-bin.ts";
import { arePinsFull } from "../apps/pins.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { ok, refusal } from "../replies.ts";

const edits = record({
  display_name: optional(text(200)),
  description: optional(text(2000)),
  icon_emoji: optional(text(20)),
  icon_image: optional(text(65_536)),
});

const gone = refusal(404, "no such app", { code: 20007, type: "not_found" });
const LIFE = { start: "running", stop: "stopped" } as const;

type AskedOfApp = { query: URLSearchParams; params: Record<string, string> };

/** An address of one app, for which it must be there. */
export const ofApp = <Body>(
  method: Method,
  step: string,
  reader: Reader<Body>,
  answer: (app: SimulatedApp, body: Body, device: Device, asked: AskedOfApp) => Reply,
) =>
  endpoint(method, `/api/v1/apps/:name${step}`, reader, ({ params, body, query }, device) => {
    const app = findApp(device, params["name"] ?? "");
    return app ? answer(app, body, device, { params, query }) : gone;
  });

/** The last one is younger than the client. */
const RISKS: Record<string, string[]> = { "household-budget": ["reads_files", "acts_for_owner", "reads_location"] };
const sharing = (device: Device, { name }: SimulatedApp): Reply => {
  const share = appsOf(device).shares.get(name);
  return ok({
    supported: true,
    permission: "app",
    risks: RISKS[name] ?? [],
    ...(share && {
      share: {
        id: share.id,
        path: `/api/v1/app-shares/${share.id}`,
        link_path: `/s/${share.id}`,
        password_protected: true,
        expires_at: share.expires_at,
        status: share.status,
      },
    }),
  });
};

const LONGEST_NAME = 40;
const MIB = 1024 * 1024;
/** Each app needs its own amount, and a little more or less every minute. */
const memoryOf = (name: string, minute: number) => (24 + ((name.length * 7) % 40) + (minute % 3)) * MIB;

const changed = (app: SimulatedApp, changes: Partial<SimulatedApp>) => ok(Object.assign(app, changes));

/** The apps that are on the device, whoever made them. */
export const appEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/apps", noBody, (_, device) => {
    const { list, drafts } = appsOf(device);
    return ok({ apps: list, drafts });
  }),
  ofApp("PATCH", "", edits, (app, body) => {
    const isLong = (body.display_name ?? "").length > LONGEST_NAME;
    if (isLong) return refusal(422, "the name is too long", { data: { field: "display_name" } });
    return changed(app, body);
  }),
  ofApp("DELETE", "", noBody, (app, _, device) => ok(recycleApp(device, app))),
  endpoint("POST", "/api/v1/apps/:name/recover", noBody, ({ params }, device) => {
    const app = recoverApp(device, params.name);
    if (app === "gone") return gone;
    if (app === "conflict") return refusal(409, "another app has its name", { code: 20_008 });
    if (app === "full") return refusal(409, "too many apps", { code: 20_009, data: { max: appsOf(device).most.apps } });
    return ok(app);
  }),
  endpoint("DELETE", "/api/v1/apps/admin/recycled/:name", noBody, ({ params }, device) =>
    purgeApp(device, params.name) ? ok() : gone,
  ),
  endpoint("DELETE", "/api/v1/apps/admin/drafts/:id", noBody, ({ params }, device) => {
    const apps = appsOf(device);
    const left = apps.drafts.filter(({ id }) => id !== params.id);
    if (left.length === apps.drafts.length) return gone;
    apps.drafts = left;
    return ok();
  }),
  endpoint("GET", "/api/v1/apps/admin/usage", noBody, (_, device) => {
    const running = appsOf(device).list.filter(({ effective_state }) => effective_state === "running");
    const minute = Math.floor(device.world.now() / 60_000);
    return ok({ items: running.map(({ name }) => ({ name, rss_bytes: memoryOf(name, minute) })) });
  }),
  ofApp("POST", "/lifecycle", record({ action: oneOf("start", "stop", "restart") }), (app, { action }) => {
    if (app.effective_state === "broken") return refusal(409, "its program can't be started", { code: 20010 });
    become(app, LIFE[action === "restart" ? "start" : action]);
    return ok(app);
  }),
  ...(["PUT", "DELETE"] as const).map((method) =>
    ofApp(method, "/pin", noBody, (app, _, device) => {
      const is_pinned = method === "PUT";
      if (is_pinned && !app.is_pinned && arePinsFull(device)) return refusal(409, "too many pins", { code: 99_003 });
      return changed(app, { is_pinned, pinned_at: is_pinned ? new Date(device.world.now()).toISOString() : "" });
    }),
  ),
  ofApp("GET", "/logs", noBody, (app, _, device, { query }) => {
    const lines = (appsOf(device).logs.get(app.name) ?? "").split("\n");
    return ok({ logs: lines.slice(-(Number(query.get("lines")) || 200) - 1).join("\n") });
  }),
  ofApp("POST", "/access-session", record({ target: text(40) }), (app, _, device) => {
    const ticket = secret();
    appsOf(device).tickets.set(ticket, app.name);
    return ok({ open_path: `/api/v1/apps/${app.name}/access/open?ticket=${ticket}` });
  }),
  ofApp("GET", "/sharing", noBody, (app, _, device) => sharing(device, app)),
  ofApp(
    "PUT",
    "/sharing",
    record({ days: from("expires_in_days", within(1, 30)), password: text(64) }),
    (app, { days, password }, device) => {
      const expires_at = new Date(device.world.now() + days * 86_400_000).toISOString();
      appsOf(device).shares.set(app.name, { id: secret(), password, expires_at, status: "active" });
      return sharing(device, app);
    },
  ),
  ofApp("DELETE", "/sharing", noBody, (app, _, device) => {
    appsOf(device).shares.delete(app.name);
    return sharing(device, app);
  }),
];
