import { finite } from "#shared/readers.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { lastKnown } from "./last-known.ts";

/** How many photos and films lie in the bin; nothing for a device that knows no such bin. */
export const useRecentlyDeletedSummary = lastKnown("deleted", finite, async (client) => {
  try {
    const page = await client.listRecycleMedia({ limit: 1 });
    return finite(page["total"]) ?? 0;
  } catch (error) {
    if (error instanceof LocalServerError && error.httpStatus === 404) return undefined;
    throw error;
  }
});
