import {
  anything,
  numeric,
  isRecord,
  list,
  openRecord,
  optional,
  or,
  text,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type CallLimits, domain, withQuery } from "../device-call.ts";
import type { SseOptions } from "../events/event-stream.ts";
import { probe } from "./probe.ts";
import { numberOrName } from "./readers.ts";

const page = openRecord({
  items: or(list(openRecord({ id: numberOrName })), []),
  next_cursor: or(text(4096), ""),
  total_size: optional(numeric),
});
/** What was deleted and can still be taken back. */
export type RecyclePage = ReadBy<typeof page>;

export type RecycleQuery = CallLimits & {
  cursor?: string | undefined;
  limit?: number | undefined;
  sort?: string | undefined;
  order?: string | undefined;
  type?: string | undefined;
};

const purgedIn =
  (fallback?: number): Reader<{ purged?: number }> =>
  (done) => {
    const purged = (isRecord(done) ? numeric(done["purged"]) : undefined) ?? fallback;
    return purged === undefined ? {} : { purged };
  };

const RECYCLE = "/api/v1/file/recycle";
type Id = string | number;

const calls = domain({
  listRecycle: ({ cursor, limit, sort, order, type, ...limits }: RecycleQuery = {}) =>
    call("GET", withQuery(RECYCLE, { cursor, limit, sort, order, type }), { ...limits, reads: page }),
  listRecycleMedia: ({ cursor, limit, ...limits }: Omit<RecycleQuery, "sort" | "order" | "type"> = {}) =>
    call("GET", withQuery(`${RECYCLE}/media`, { cursor, limit }), { ...limits, reads: page }),
  restoreRecycle: (ids: readonly Id[], events: SseOptions = {}) =>
    call("POST", `${RECYCLE}/restore`, { body: { ids }, events, reads: or(anything, null) }),
  /** Deletes these for good. */
  purgeRecycle: (ids: readonly Id[], events: SseOptions = {}) =>
    call("DELETE", RECYCLE, { body: { ids }, events, reads: purgedIn(ids.length) }),
  emptyRecycle: (events: SseOptions = {}) => call("DELETE", `${RECYCLE}/empty`, { events, reads: purgedIn() }),
});

export const createRecycleDomain = (core: LocalServerCore) => ({
  ...calls(core),
  probeRecycleSupport: () => probe(core, `${RECYCLE}?limit=1`),
});
