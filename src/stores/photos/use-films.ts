import { FileType } from "#shared/device-files.ts";
import { mediaItem } from "#shared/media-item.ts";
import { finite, optional, record } from "#shared/readers.ts";
import { indexCoverToMediaItem } from "#src/utils/photos/media-groups.ts";
import { lastKnown } from "./last-known.ts";

/** How many films the device has, and the newest of them. */
export const useFilmSummary = lastKnown(
  "films",
  record({ total: finite, newest: optional(mediaItem) }),
  async (client) => {
    const asked = { types: [FileType.Video], scope: "user", sort_type: 5, sort_order: 1, page: 1, size: 1 } as const;
    const { items, total } = await client.nasFileIndexDBList(asked);
    const newest = indexCoverToMediaItem(items[0]);
    return { total, ...(newest && { newest }) };
  },
);
