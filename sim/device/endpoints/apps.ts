import { createHash } from "node:crypto";
import { optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { ok } from "../replies.ts";

const album = keptFor(() => ({ id: "photos", installed: true, pinned: false }));
const changes = record({ display_name: optional(text(200)), description: optional(text(2000)) });
const PHOTOS = "/api/v1/native-apps/photos";

/** The photo album is the only app, and nothing came from the store. */
export const appEndpoints: Endpoint[] = [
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
