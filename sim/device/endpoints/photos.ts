import { filledText, flag, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { notFound, ok } from "../replies.ts";
import { rememberedFor } from "../remembered.ts";

/** With the time at which each was chosen; the newest stands first. */
export const favorites = rememberedFor("favorites", () => new Map<string, { path: string; type: string }>());

/** What people do with their pictures. */
export const photoEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/media/favorites", noBody, async (_, device) => {
    const found = await Promise.all([...favorites(device).values()].map(({ path }) => device.files.entry(path)));
    const items = [...favorites(device).values()].filter((_favorite, at) => found[at]);
    return ok({ items: items.toReversed() });
  }),
  endpoint(
    "PUT",
    "/api/v1/media/favorites",
    record({ path: filledText(8192), type: text(16), favorite: flag }),
    async ({ body: { path, type, favorite } }, device) => {
      if (!(await device.files.entry(path))) return notFound("file not found");
      favorites(device).delete(path);
      if (favorite) favorites(device).set(path, { path, type });
      return ok({ favorite });
    },
  ),
];
