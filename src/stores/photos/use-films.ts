import { FileType } from "#shared/device-files.ts";
import { mediaItem } from "#shared/media-item.ts";
import { finite, list, record } from "#shared/readers.ts";
import { indexCoverToMediaItem } from "#src/utils/photos/media-groups.ts";
import { lastKnown } from "./last-known.ts";

/** Not each film has a picture. */
const COVERS = 8;

/** How many films the device has, and the newest of them. */
export const useFilmSummary = lastKnown("films", record({ total: finite, newest: list(mediaItem) }), async (client) => {
  const asked = { types: [FileType.Video], scope: "user", sort_type: 5, sort_order: 1, page: 1, size: COVERS } as const;
  const { items, total } = await client.nasFileIndexDBList(asked);
  return { total, newest: items.flatMap((item) => indexCoverToMediaItem(item) ?? []) };
});
