import {
  filledText,
  finite,
  flag,
  isRecord,
  list,
  mapped,
  numeric,
  openRecord,
  optional,
  or,
  text,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { pathName } from "#src/utils/device-files/paths.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type CallLimits, domain, withQuery } from "../device-call.ts";
import type { SseOptions } from "../events/event-stream.ts";
import { probe } from "./probe.ts";
import { numberOrName } from "./readers.ts";

const fields = openRecord({
  id: numberOrName,
  original_path: or(text(8192), ""),
  filename: or(text(1024), ""),
  is_dir: or(flag, false),
  file_type: or(finite, 10),
  size: or(finite, 0),
  deleted_at: or(finite, 0),
  thumbnail_url: optional(filledText(8192)),
  item_type: optional(text(64)),
});
/** Something that was deleted and can still be taken back. */
export type RecycleEntry = ReadBy<typeof fields>;
const entry = mapped(fields, (read) => ({ ...read, filename: read.filename || pathName(read.original_path) }));

const page = openRecord({
  items: or(list(entry), []),
  next_cursor: or(text(4096), ""),
  total_size: optional(numeric),
});
export type RecyclePage = ReadBy<typeof page>;

export type RecycleQuery = CallLimits & {
  cursor?: string | undefined;
  limit?: number | undefined;
  sort?: string | undefined;
  order?: string | undefined;
  type?: string | undefined;
};

/** Those that came back under another name are among the restored ones. */
type RestoreSummary = { restored: number; renamed: number; skipped: number };
const restoredOf =
  (asked: number): Reader<RestoreSummary> =>
  (answer) => {
    const count = (name: string) => (isRecord(answer) ? finite(answer[name]) : undefined);
    const skipped = count("skipped") ?? 0;
    return { restored: count("restored") ?? asked - skipped, renamed: count("renamed") ?? 0, skipped };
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
    call("POST", `${RECYCLE}/restore`, { body: { ids }, events, reads: restoredOf(ids.length) }),
  /** Deletes these for good. */
  purgeRecycle: (ids: readonly Id[], events: SseOptions = {}) =>
    call("DELETE", RECYCLE, { body: { ids }, events, reads: purgedIn(ids.length) }),
  emptyRecycle: (events: SseOptions = {}) => call("DELETE", `${RECYCLE}/empty`, { events, reads: purgedIn() }),
});

export const createRecycleDomain = (core: LocalServerCore) => ({
  ...calls(core),
  probeRecycleSupport: () => probe(core, `${RECYCLE}?limit=1`),
});
