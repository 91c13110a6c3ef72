import { BoundedMap } from "#shared/bounded-map.ts";
import { FileType } from "#shared/device-files.ts";
import { count, filledText, list, matching, oneOf, optional, or, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { measuresOf } from "../files/drawn/draw.ts";
import { type FileEntry, uniKeyOf } from "../files/entry.ts";
import { indexTime, type Order, part } from "../files/rows.ts";
import { ok } from "../replies.ts";
import { withTags } from "../tags.ts";

type Asked = { types?: number[] | undefined; paths?: string[] | undefined; scope?: string; order?: Order };

/** What was asked for last, as long as no file comes, goes or changes. */
const answers = keptFor(() => ({ version: 0, known: new BoundedMap<string, readonly FileEntry[]>(20) }));

/** Files of all folders, the oldest or smallest first. */
export async function indexed(
  device: Device,
  { types, paths, scope, order = "taken" }: Asked,
): Promise<readonly FileEntry[]> {
  const everything = await device.files.everything();
  const kept = answers(device);
  if (kept.version !== everything.version) kept.known.clear();
  kept.version = everything.version;
  const key = JSON.stringify([types, paths, scope, order]);
  let rows = kept.known.get(key);
  if (!rows) {
    const below = paths?.map((path) => (path.endsWith("/") ? path : `${path}/`));
    rows = everything
      .in(order)
      .filter(
        ({ path, file_type }) =>
          (!types?.length || types.includes(file_type)) &&
          (!below?.length || below.some((folder) => `${path}/`.startsWith(folder))) &&
          (scope !== "user" || !path.startsWith("/data/agents/")),
      );
  }
  kept.known.set(key, rows);
  return rows;
}

/** The newest files first. */
export async function newest(device: Device, size: number): Promise<FileEntry[]> {
  return device.files.asTheyAre(part(await indexed(device, {}), 0, size, true));
}

async function these({ files }: Device, { paths = [], types }: Asked): Promise<FileEntry[]> {
  const found = await Promise.all(paths.map((path) => files.entry(path)));
  return found
    .filter((entry) => entry !== undefined)
    .filter(({ file_type }) => !types?.length || types.includes(file_type))
    .toSorted((a, b) => indexTime(a) - indexTime(b));
}

/** Width, height and length, as far as the device knows them. */
function measured({ files }: Device, path: string) {
  const picture = files.drawn?.find(path);
  if (!picture) return {};
  const { width, height, duration } = measuresOf(picture);
  return { width, height, ...(duration && { duration }) };
}

export const rowOf = (device: Device, entry: FileEntry) => {
  const { filename, path, size, file_type, mtime } = entry;
  const created_at = indexTime(entry);
  const row = { name: filename, path, uni_key: uniKeyOf(path), size, file_type, created_at, modified_at: mtime };
  return { ...row, ...measured(device, path) };
};

const mediumOf = (device: Device, entry: FileEntry) => {
  const { mtime: _, ...item } = entry;
  const extensions = measured(device, entry.path);
  return { ...item, taken_at: entry.created_at, source: "user", thumbnail_ready: true, extensions };
};

const types = optional(list(count));
const paths = optional(list(filledText(8192)));
const INDEX_ORDERS: Order[] = ["taken", "name", "size", "kind", "taken", "taken"];

/** How many seconds a clock is ahead that shows "+02:00". */
function aheadOf(offset: string): number {
  const [, sign, hours, minutes] = /^([+-])(\d{2}):?(\d{2})$/.exec(offset) ?? [];
  return (sign === "-" ? -1 : 1) * (Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60);
}

/** The newest first; what has no date is in none of them. */
function byTime(
  rows: readonly FileEntry[],
  length: number,
  ahead: number,
): Map<string, { count: number; cover: FileEntry }> {
  const found = new Map<string, { count: number; cover: FileEntry }>();
  let [day, key] = [NaN, ""];
  for (const entry of rows.toReversed()) {
    const time = indexTime(entry);
    if (time <= 0) break;
    const at = Math.floor((time + ahead) / 86_400);
    if (at !== day) {
      day = at;
      key = new Date(at * 86_400_000).toISOString().slice(0, length);
    }
    const known = found.get(key);
    if (known) known.count++;
    else found.set(key, { count: 1, cover: entry });
  }
  return found;
}

type CountedTime = { time_bucket: string; count: number; cover: ReturnType<typeof rowOf> };

/** By the rows that were counted: `indexed` gives others as soon as a file comes, goes or changes. */
const counted = new WeakMap<readonly FileEntry[], Map<string, CountedTime[]>>();

/** A large library isn't counted anew each time that somebody opens it. */
function countedTimes(device: Device, rows: readonly FileEntry[], length: number, ahead: number): CountedTime[] {
  const known = counted.get(rows) ?? new Map<string, CountedTime[]>();
  counted.set(rows, known);
  const key = `${length} ${ahead}`;
  const times =
    known.get(key) ??
    [...byTime(rows, length, ahead)].map(([time_bucket, { count, cover }]) => ({
      time_bucket,
      count,
      cover: rowOf(device, cover),
    }));
  known.set(key, times);
  return times;
}

/** What the device's index tells about all files, and the pictures and films among them by time. */
export const fileIndexEndpoints: Endpoint[] = [
  endpoint(
    "POST",
    "/api/v1/file/index/dblist",
    record({
      types,
      paths,
      scope: or(oneOf("user", "all"), "all"),
      sort_type: or(count, 5),
      sort_order: or(count, 1),
      page: or(count, 1),
      size: or(count, 100),
    }),
    async ({ body: { sort_type, sort_order, page, size, ...asked } }, device) => {
      const all = await indexed(device, { ...asked, order: INDEX_ORDERS[sort_type] ?? "taken" });
      const rows = await device.files.asTheyAre(part(all, (Math.max(page, 1) - 1) * size, size, sort_order === 1));
      return ok({
        items: withTags(
          device,
          rows.map((entry) => rowOf(device, entry)),
        ),
        total: all.length,
        size,
      });
    },
  ),
  endpoint(
    "POST",
    "/api/v1/file/index/time-buckets",
    record({
      types,
      paths,
      scope: or(oneOf("user", "all"), "all"),
      sort_order: or(count, 1),
      time_tpl: or(oneOf("YYYY-MM-DD", "YYYY-MM", "YYYY"), "YYYY-MM-DD"),
      timezone_offset: or(matching(/^[+-]\d{2}:?\d{2}$/), "+00:00"),
    }),
    async ({ body: { sort_order, time_tpl, timezone_offset, ...asked } }, device) => {
      const all = await indexed(device, asked);
      const days = countedTimes(device, all, time_tpl.length, aheadOf(timezone_offset));
      return ok({ time_buckets: sort_order === 1 ? days : days.toReversed(), total: all.length });
    },
  ),

  endpoint(
    "POST",
    "/api/v1/media/timeline",
    record({
      types: or(list(count), [FileType.Image, FileType.Video]),
      paths,
      size: or(count, 100),
      order: or(oneOf("asc", "desc"), "desc"),
    }),
    async ({ body: { size, order, ...asked } }, device) => {
      const rows = asked.paths?.length ? await these(device, asked) : await indexed(device, asked);
      const items = await device.files.asTheyAre(part(rows, 0, size, order === "desc"));
      return ok({ items: items.map((entry) => mediumOf(device, entry)) });
    },
  ),
  endpoint("GET", "/api/v1/media/timeline/buckets", noBody, async ({ query }, device) => {
    const all = await indexed(device, { types: query.getAll("types").map(Number) });
    const length = (query.get("group_by") === "day" ? "YYYY-MM-DD" : "YYYY-MM").length;
    const buckets = [...byTime(all, length, 0)].map(([key, bucket]) => ({
      key,
      title: key,
      count: bucket.count,
      cover: mediumOf(device, bucket.cover),
    }));
    return ok({ buckets, total: all.length });
  }),
];
