import { filledText, list, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { kindOf } from "../files/kinds.ts";
import { purgeEntry, recycledEntries, restoreEntry } from "../files/recycle-bin.ts";
import { ok } from "../replies.ts";
import { eventStream } from "../streamed.ts";

const RECYCLE = "/api/v1/file/recycle";
/** An id is a name of a folder here. */
const ids = record({ ids: list((id) => (/^[\w-]+$/.test(String(id)) ? filledText(64)(id) : undefined)) });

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

export const recycleEndpoints: Endpoint[] = [
  endpoint("GET", RECYCLE, noBody, async ({ query }, { files }) => {
    const all = await recycledEntries(files);
    const items = all.slice(0, Number(query.get("limit")) || undefined);
    return ok({ items, next_cursor: "", total_size: all.reduce((sum, { size }) => sum + size, 0) });
  }),
  endpoint("GET", `${RECYCLE}/media`, noBody, async (_, { files }) => {
    const media = (await recycledEntries(files)).filter(({ filename }) => [1, 2].includes(kindOf(filename)));
    const items = media.map((item) => ({ ...item, item_type: kindOf(item.filename) === 1 ? "image" : "video" }));
    return ok({ items, next_cursor: "" });
  }),
  endpoint("POST", `${RECYCLE}/restore`, ids, ({ body }, { files }) =>
    each(body.ids, "restored", (id) => restoreEntry(files, id)),
  ),
  endpoint("DELETE", RECYCLE, ids, ({ body }, { files }) => each(body.ids, "purged", (id) => purgeEntry(files, id))),
  endpoint("DELETE", `${RECYCLE}/empty`, noBody, async (_, { files }) => {
    const all = (await recycledEntries(files)).map(({ id }) => id);
    return each(all, "purged", (id) => purgeEntry(files, id));
  }),
];
