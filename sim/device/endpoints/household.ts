import { flag, oneOf, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const HARDWARE = "/api/v1/hardware-connectors";

type Named = Record<string, unknown> & { printer_id: string };
const printers = keptFor(() => new Map<string, Named>());
const television = keptFor(() => ({
  target_id: "living-room",
  display_name: "Living room",
  protocol: "dlna",
  connection_state: "available",
  capabilities: ["image", "video"],
}));

/** Printers that the user adds, and one television. */
const hardware: Endpoint[] = [
  endpoint("GET", `${HARDWARE}/printers`, noBody, (_, device) => ok({ printers: [...printers(device).values()] })),
  endpoint("POST", `${HARDWARE}/printers`, plainRecord, ({ body }, device) => {
    const printer = { ...body, printer_id: `printer-${printers(device).size + 1}` };
    printers(device).set(printer.printer_id, printer);
    return { ...ok(printer), status: 201 };
  }),
  endpoint("PUT", `${HARDWARE}/printers/:id`, plainRecord, ({ params, body }, device) => {
    const printer = { ...body, printer_id: params.id };
    printers(device).set(params.id, printer);
    return ok(printer);
  }),
  endpoint("DELETE", `${HARDWARE}/printers/:id`, noBody, ({ params }, device) =>
    printers(device).delete(params.id) ? ok() : notFound("no such printer"),
  ),
  endpoint("POST", `${HARDWARE}/discover`, plainRecord, () => ok({ candidates: [] })),
  endpoint("GET", `${HARDWARE}/pc-nodes`, noBody, () => ok({ nodes: [] })),
  endpoint("GET", `${HARDWARE}/client-devices`, noBody, () => ok({ items: [] })),
  endpoint("GET", `${HARDWARE}/cameras/capabilities`, noBody, () => ok({})),
  endpoint("GET", "/api/v1/tv/targets", noBody, (_, device) => ok({ targets: [television(device)] })),
  endpoint("POST", "/api/v1/tv/discover", noBody, (_, device) => ok({ targets: [television(device)] })),
  endpoint("PUT", "/api/v1/tv/targets/:id/connection", record({ connected: flag }), ({ params, body }, device) => {
    const target = television(device);
    if (params.id !== target.target_id) return notFound("no such television");
    return ok(Object.assign(target, { connection_state: body.connected ? "connected" : "available" }));
  }),
  endpoint("POST", "/api/v1/tv/sessions", plainRecord, ({ body }) => ({
    ...ok({ ...body, session_id: "show-1" }),
    status: 201,
  })),
  endpoint("POST", "/api/v1/tv/sessions/:id/actions", plainRecord, ({ params }) => ok({ session_id: params.id })),
];

const DAV = "/api/v1/dav";
type Credential = { id: string; label: string; last_used_at: number };
const share = keptFor(() => ({ enabled: false, running: false }));
const tunnel = keptFor(() => ({ enabled: false, running: false }));
const credentials = keptFor(() => new Map<string, Credential>());
const levels = keptFor(() => new Map<string, "read" | "off">());

const sharing: Endpoint[] = [
  endpoint("GET", `${DAV}/state`, noBody, (_, device) => ok(share(device))),
  endpoint("PUT", `${DAV}/state`, record({ enabled: flag }), ({ body: { enabled } }, device) =>
    ok(Object.assign(share(device), { enabled, running: enabled })),
  ),
  endpoint("GET", `${DAV}/credentials`, noBody, (_, device) => ok({ credentials: [...credentials(device).values()] })),
  endpoint("POST", `${DAV}/credentials`, record({ label: text(200) }), ({ body }, device) => {
    const made = { id: `c${credentials(device).size + 1}`, label: body.label, last_used_at: 0 };
    credentials(device).set(made.id, made);
    return ok({ ...made, username: "robin", password: `pass-${made.id}` });
  }),
  endpoint("DELETE", `${DAV}/credentials/:id`, noBody, ({ params }, device) =>
    credentials(device).delete(params.id) ? ok() : notFound("no such credential"),
  ),
  endpoint("GET", `${DAV}/tunnel`, noBody, (_, device) => ok(tunnel(device))),
  endpoint("PUT", `${DAV}/tunnel`, record({ enabled: flag }), ({ body: { enabled } }, device) =>
    ok(Object.assign(tunnel(device), { enabled, running: enabled })),
  ),
  endpoint("GET", "/api/v1/agent/agents/:agent/data-access", noBody, ({ params, query }, device) =>
    ok({ level: levels(device).get(`${params.agent} ${query.get("source")}`) ?? "off" }),
  ),
  endpoint(
    "PUT",
    "/api/v1/agent/agents/:agent/data-access",
    record({ source: text(64), level: oneOf("read", "off") }),
    ({ params, body }, device) => {
      levels(device).set(`${params.agent} ${body.source}`, body.level);
      return ok({ level: body.level });
    },
  ),
];

const album = keptFor(() => ({ id: "photos", installed: true, pinned: false }));
const changes = record({ display_name: optional(text(200)), description: optional(text(2000)) });
const PHOTOS = "/api/v1/native-apps/photos";

/** The photo album is the only app, and nothing came from the store. */
const apps: Endpoint[] = [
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

const photos: Endpoint[] = [
  endpoint("GET", "/api/v1/file/face/clusters", noBody, () => ok({ clusters: [] })),
  endpoint("GET", "/api/v1/file/index/list-by-category", noBody, () => ok({ total: 0, items: [] })),
  endpoint("GET", "/api/v1/file/map/clusters", noBody, () => ok({ precision: 4, clusters: [] })),
  endpoint("GET", "/api/v1/file/map/photos", noBody, () => ok({ items: [], total: 0 })),
  endpoint("GET", "/api/v1/file/map/places", noBody, () => ok({ items: [], total: 0 })),
  endpoint("GET", "/api/v1/file/map/places/photos", noBody, () => ok({ items: [], total: 0 })),
];

/** What else a home has: things in its network, shared files, apps and photos. */
export const householdEndpoints: Endpoint[] = [...hardware, ...sharing, ...apps, ...photos];
