import { optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { arePinsFull } from "../apps/pins.ts";
import { albumOf } from "../apps/album.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { ok, refusal } from "../replies.ts";

const PHOTOS = "/api/v1/native-apps/photos";
const edits = record({
  display_name: optional(text(200)),
  description: optional(text(2000)),
  icon_emoji: optional(text(20)),
  icon_image: optional(text(65_536)),
});

/** The one app whose screens are the client's own. */
export const nativeAppEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/native-apps", noBody, (_, device) => ok({ items: [albumOf(device)] })),
  endpoint("PATCH", PHOTOS, edits, ({ body }, device) => ok(Object.assign(albumOf(device), body))),
  ...(["install", "uninstall"] as const).map((step) =>
    endpoint("POST", `${PHOTOS}/${step}`, noBody, (_, device) => {
      const installed = step === "install";
      const installed_at = installed ? new Date(device.world.now()).toISOString() : "";
      return ok(Object.assign(albumOf(device), { installed, installed_at, ...(!installed && { pinned: false }) }));
    }),
  ),
  ...(["PUT", "DELETE"] as const).map((method) =>
    endpoint(method, `${PHOTOS}/pin`, noBody, (_, device) => {
      const album = albumOf(device);
      const pinned = method === "PUT";
      if (pinned && !album.pinned && arePinsFull(device)) return refusal(409, "too many pins", { code: 99_003 });
      return ok(Object.assign(album, { pinned, pinned_at: pinned ? new Date(device.world.now()).toISOString() : "" }));
    }),
  ),
];
