import { filledText, record, wholeList } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { purgeEntry, recycledEntries, restoreBeside } from "../files/recycle-bin.ts";
import { ok } from "../replies.ts";
import { eventStream } from "../streamed.ts";

const RECYCLE = "/api/v1/file/recycle";
/** An id is a name of a folder here. */
const ids = record({ ids: wholeList((id) => (/^[\w-]+$/.test(String(id)) ? filledText(64)(id) : undefined)) });

/** Works through the ids and counts what it did under the given name. */
function each(chosen: string[], name: string, work: (id: string) => Promise<boolean>): Reply {
  return eventStream(async function* () {
    const total = chosen.length;
    yield { event: "scan", data: { total } };
    let done = 0;
    for (const [at, id] of chosen.entries()) {
      if (await work(id)) done++;
      yield { event: "progress", data: { done: at + 1, total } };
    }
    yield { event: "done", data: { [name]: done } };
  });
}

type Entry = Awaited<ReturnType<typeof recycledEntries>>[number];
const ORDERS: Record<string, (a: Entry, b: Entry) => number> = {
  name: (a, b) => a.filename.localeCompare(b.filename),
  size: (a, b) => a.size - b.size,
};

export const recycleEndpoints: Endpoint[] = [
  endpoint("GET", RECYCLE, noBody, async ({ query }, { files }) => {
    const all = await recycledEntries(files);
    const by = ORDERS[query.get("sort") ?? ""];
    const rising = by ? all.toSorted(by) : all.toReversed();
    const ordered = query.get("order") === "asc" ? rising : rising.toReversed();
    const start = Number(query.get("cursor")) || 0;
    const end = start + (Number(query.get("limit")) || all.length);
    const total_size = all.reduce((sum, { size }) => sum + size, 0);
    return ok({ items: ordered.slice(start, end), next_cursor: end < all.length ? String(end) : "", total_size });
  }),
  endpoint("GET", `${RECYCLE}/media`, noBody, async ({ query }, { files }) => {
    const media = (await recycledEntries(files)).filter(({ file_type }) => [1, 2].includes(file_type));
    const items = media.map((item) => ({
      ...item,
      item_type: item.file_type === 1 ? "image" : "video",
      thumbnail_url: `/api/v1/file/thumbnail?recycled=${item.id}&size=400`,
    }));
    const start = Number(query.get("cursor")) || 0;
    const end = start + (Number(query.get("limit")) || items.length);
    const next_cursor = end < items.length ? String(end) : "";
    return ok({ items: items.slice(start, end), next_cursor, total: items.length });
  }),
  endpoint("POST", `${RECYCLE}/restore`, ids, ({ body }, { files }) =>
    eventStream(async function* () {
      const total = body.ids.length;
      yield { event: "scan", data: { total } };
      const sum = { restored: 0, renamed: 0, skipped: 0 };
      for (const [at, id] of body.ids.entries()) {
        const outcome = await restoreBeside(files, id);
        sum[outcome]++;
        if (outcome === "renamed") sum.restored++;
        yield { event: "progress", data: { done: at + 1, total } };
      }
      yield { event: "done", data: sum };
    }),
  ),
  endpoint("DELETE", RECYCLE, ids, ({ body }, { files }) => each(body.ids, "purged", (id) => purgeEntry(files, id))),
  endpoint("DELETE", `${RECYCLE}/empty`, noBody, async (_, { files }) => {
    const all = (await recycledEntries(files)).map(({ id }) => id);
    return each(all, "purged", (id) => purgeEntry(files, id));
  }),
];
