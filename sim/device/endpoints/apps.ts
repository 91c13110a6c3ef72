import { createHash } from "node:crypto";
import { from, oneOf, optional, record, text, within, type Reader } from "#shared/readers.ts";
import { noBody, type Method } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { appsOf, become, findApp, secret, type SimulatedApp } from "../apps/apps.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { ok, refusal } from "../replies.ts";

const album = keptFor(() => ({ id: "photos", installed: true, pinned: false }));
const changes = record({ display_name: optional(text(200)), description: optional(text(2000)) });
const edits = record({
  display_name: optional(text(200)),
  description: optional(text(2000)),
  icon_emoji: optional(text(20)),
  icon_image: optional(text(65_536)),
});
const PHOTOS = "/api/v1/native-apps/photos";

const gone = refusal(404, "no such app", { code: 20007, type: "not_found" });
const LIFE = { start: "running", stop: "stopped" } as const;

/** An address of one app, for which it must be there. */
const ofApp = <Body>(
  method: Method,
  step: string,
  reader: Reader<Body>,
  answer: (app: SimulatedApp, body: Body, device: Device, query: URLSearchParams) => Reply,
) =>
  endpoint(method, `/api/v1/apps/:name${step}`, reader, ({ params, body, query }, device) => {
    const app = findApp(device, params["name"] ?? "");
    return app ? answer(app, body, device, query) : gone;
  });

const sharing = (device: Device, { name }: SimulatedApp): Reply => {
  const share = appsOf(device).shares.get(name);
  return ok({
    supported: true,
    permission: "app",
    risks: [],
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

const changed = (app: SimulatedApp, changes: Partial<SimulatedApp>) => ok(Object.assign(app, changes));

/** Apps that agents have made, the photo album, and nothing from the store. */
export const appEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/apps", noBody, (_, device) => ok({ apps: appsOf(device).list, drafts: [] })),
  ofApp("PATCH", "", edits, (app, body) => changed(app, body)),
  ofApp("DELETE", "", noBody, (app, _, device) =>
    changed(app, { state: "recycled", deleted_at: new Date(device.world.now()).toISOString() }),
  ),
  ofApp("POST", "/lifecycle", record({ action: oneOf("start", "stop", "restart") }), (app, { action }) => {
    if (app.effective_state === "broken") return refusal(409, "its program can't be started", { code: 20010 });
    become(app, LIFE[action === "restart" ? "start" : action]);
    return ok(app);
  }),
  ...(["PUT", "DELETE"] as const).map((method) =>
    ofApp(method, "/pin", noBody, (app, _, device) =>
      changed(app, {
        is_pinned: method === "PUT",
        pinned_at: method === "PUT" ? new Date(device.world.now()).toISOString() : "",
      }),
    ),
  ),
  ofApp("GET", "/logs", noBody, (app, _, device, query) => {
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
  endpoint("POST", "/api/v1/apps/admin/import", noBody, ({ bytes }) => {
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    return ok({ id: `app-${sha256.slice(0, 8)}`, size: bytes.length, sha256 });
  }),
  endpoint("GET", "/api/v1/native-apps", noBody, (_, device) => ok({ items: [album(device)] })),
  ...(["install", "uninstall"] as const).map((step) =>
    endpoint("POST", `${PHOTOS}/${step}`, noBody, (_, device) =>
      ok(Object.assign(album(device), { installed: step === "install" })),
    ),
  ),
  ...(["PUT", "DELETE"] as const).map((method) =>
    endpoint(method, `${PHOTOS}/pin`, noBody, (_, device) =>
      ok(Object.assign(album(device), { pinned: method === "PUT" })),
    ),
  ),
  endpoint("PATCH", PHOTOS, changes, ({ body }, device) => ok(Object.assign(album(device), body))),
  endpoint("GET", "/api/v1/store/qapps/installed", noBody, () => ok({ items: null })),
  endpoint("GET", "/api/v1/store/qapps/installs", noBody, () => ok({ items: null })),
  endpoint("GET", "/api/v1/apps/admin/store-submissions", noBody, () =>
    ok({ items: null, apps: null, source: "local" }),
  ),
];
