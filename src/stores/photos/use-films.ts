import { FileType } from "#shared/device-files.ts";
import { indexCoverToMediaItem } from "#src/utils/photos/media-groups.ts";
import { lastKnown } from "./last-known.ts";

/** How many films the device has, and the newest of them. */
export const useFilmSummary = lastKnown(async (client) => {
  const asked = { types: [FileType.Video], scope: "user", sort_type: 5, sort_order: 1, page: 1, size: 1 } as const;
  const { items, total } = await client.nasFileIndexDBList(asked);
  return { total, newest: indexCoverToMediaItem(items[0]) };
});
