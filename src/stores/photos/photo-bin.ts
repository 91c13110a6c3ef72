import { t } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { RecyclePage } from "#src/services/local-server/domains/recycle.ts";

type Id = string | number;
type IsCurrent = () => boolean;
type Reading = Pick<LocalServerClient, "listRecycleMedia">;
type Changing = Pick<LocalServerClient, "restoreRecycle" | "purgeRecycle">;

const PAGE = 50;
const BATCH = 100;

/** What asked for it has gone: another account or device, or the page was left. Nobody is told. */
export class StaleBinError extends Error {}
/** Its message can be shown. */
export class IncompleteBinError extends Error {}
const stillCurrent = (isCurrent: IsCurrent) => {
  if (!isCurrent()) throw new StaleBinError();
};

const isMedium = (item: RecyclePage["items"][number]) => ["image", "video"].includes(item.item_type ?? "");
export const mediaOf = ({ items, ...page }: RecyclePage): RecyclePage => ({ ...page, items: items.filter(isMedium) });

/** Every photo and film of the bin. Nothing is to happen to any before all are known. */
export async function collectPhotoRecycleIds(client: Reading, isCurrent: IsCurrent): Promise<Id[]> {
  const ids = new Set<Id>();
  const seen = new Set<string>();
  for (let cursor = ""; ;) {
    stillCurrent(isCurrent);
    const page = await client.listRecycleMedia({ limit: PAGE, ...(cursor && { cursor }) });
    stillCurrent(isCurrent);
    for (const { id } of mediaOf(page).items) if (id !== "") ids.add(id);
    cursor = page.next_cursor;
    if (!cursor) return [...ids];
    if (seen.has(cursor) || !page.items.length)
      throw new IncompleteBinError(t("content:photoAlbum.errors.recycleIncomplete"));
    seen.add(cursor);
  }
}

export type BinOutcome = { attempted: number; restored: number; renamed: number; skipped: number; purged: number };

/** In portions, so that a change of account stops it. The bin as a whole is never emptied: it holds other files, too. */
export async function runPhotoRecycleAction(
  client: Changing,
  action: "restore" | "purge",
  wanted: readonly Id[],
  isCurrent: IsCurrent,
  onProgress: (done: number, total: number) => void = () => {},
): Promise<BinOutcome> {
  const ids = [...new Set(wanted)].filter((id) => id !== "");
  const sum = { attempted: ids.length, restored: 0, renamed: 0, skipped: 0, purged: 0 };
  for (let at = 0; at < ids.length; at += BATCH) {
    const batch = ids.slice(at, at + BATCH);
    onProgress(at, ids.length);
    stillCurrent(isCurrent);
    if (action === "purge") sum.purged += (await client.purgeRecycle(batch)).purged ?? batch.length;
    else {
      const { restored, renamed, skipped } = await client.restoreRecycle(batch);
      sum.restored += restored;
      sum.renamed += renamed;
      sum.skipped += skipped;
    }
    stillCurrent(isCurrent);
  }
  return sum;
}
