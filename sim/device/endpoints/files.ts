import { readFile } from "node:fs/promises";
import { posix } from "node:path";
import { count, filledText, flag, from, list, oneOf, optional, or, record, text, wholeList } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Incoming } from "../../http/serve.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { hasWords, snippetOf, wordsIn } from "../files/contents.ts";
import {
  createFolder,
  entryOf,
  foldersBelow,
  pageOf,
  realPath,
  removeEntry,
  renameEntry,
  walk,
} from "../files/folder.ts";
import { PLACES } from "../files/drawn/places.ts";
import { draw, drawSmall, measuresOf } from "../files/drawn/draw.ts";
import { fileReply, pictureReply } from "../files/media.ts";
import type { DeviceFiles } from "../files/device-files.ts";
import { type FileEntry, uniKeyOf } from "../files/entry.ts";
import type { Order } from "../files/rows.ts";
import { cameraNotesIn } from "../files/picture/camera-notes.ts";
import { readJpegMarks } from "../files/picture/jpeg-marks.ts";
import { thumbnailOf } from "../files/picture/thumbnail.ts";
import { recycledPicture, recycleEntry } from "../files/recycle-bin.ts";
import { keepNotes } from "../moved.ts";
import { ok, refusal } from "../replies.ts";
import { eventStream } from "../streamed.ts";
import { withTags } from "../tags.ts";
import { isUnprocessed, stagesOf } from "./file-work.ts";

const path = filledText(4096);
/** The longest side of the small copies of drawn pictures. */
const SMALL = 400;
const KEPT_A_DAY = { "cache-control": "private, max-age=86400" };
/** By the number under which they are asked for. */
const ORDERS: Order[] = ["name", "name", "size", "kind", "created", "changed"];
/** Which of its works on files lets the device find words in them. */
const PIPELINE_OF = { doc: "document", ocr: "ocr" } as const;
const noFile = refusal(404, "file not found", { code: 65000, type: "not_found" });

async function viewFile(incoming: Pick<Incoming, "method" | "headers" | "query">, { files }: Device) {
  const path = incoming.query.get("path") ?? "";
  const picture = await files.picture(path);
  if (picture) return pictureReply(picture, incoming);
  const real = realPath(files, path);
  return (real !== undefined && (await fileReply(real, incoming))) || noFile;
}

/** The pattern of a search: plain text anywhere in the name, or the wildcards "*", "?" and "[…]" over all of it. */
function matcherOf(keyword: string): (name: string) => boolean {
  // A Mac writes "é" as two signs.
  const plain = (text: string) => text.normalize().toLowerCase();
  const wanted = plain(keyword);
  if (!/[*?[]/.test(wanted)) return (name) => plain(name).includes(wanted);
  return (name) => posix.matchesGlob(plain(name), wanted);
}

/** Where a picture was taken, with the address that the device has found for it. */
function locationOf({ lat: latitude, lon: longitude }: { lat: number; lon: number }) {
  const far = (place: { lat: number; lon: number }) => Math.hypot(place.lat - latitude, place.lon - longitude);
  const [{ country, province, city }] = PLACES.toSorted((one, other) => far(one) - far(other)) as [(typeof PLACES)[0]];
  return { latitude, longitude, address: { country, province, city } };
}

/** What stands in the file itself, and where it was taken. */
async function moreOf(files: DeviceFiles, { path }: FileEntry) {
  const picture = await files.picture(path);
  const place = picture?.place;
  const location = place && { location: locationOf(place) };
  if (picture?.isFilm) {
    const { width, height, duration = 0 } = measuresOf(picture);
    const CreateDate = cameraNotesIn(drawSmall(picture))["DateTimeOriginal"];
    return { ...location, exif: { CreateDate, ImageSize: `${width}x${height}`, Duration: duration / 1000 } };
  }
  const real = /\.jpe?g$/i.test(path) ? realPath(files, path) : undefined;
  const bytes = picture ? draw(picture).bytes : real && (await readFile(real).catch(() => undefined));
  if (!bytes) return { ...location };
  const { width, height } = readJpegMarks(bytes) ?? {};
  return { ...location, exif: { ...cameraNotesIn(bytes), ...(width && { ImageSize: `${width}x${height}` }) } };
}

type Sum = { files: number; folders: number; bytes: number };

/** What goes with the path. */
async function sumOf(files: Device["files"], gone: string): Promise<Sum> {
  const sum = { files: 0, folders: 0, bytes: 0 };
  const found = await entryOf(files, gone);
  const add = (entry: { is_dir: boolean; size: number }) => {
    sum[entry.is_dir ? "folders" : "files"]++;
    sum.bytes += entry.size;
  };
  if (found) add(found);
  if (found?.is_dir) for await (const entry of walk(files, gone)) add(entry);
  return sum;
}

async function filesBelow(files: DeviceFiles, folder: string): Promise<FileEntry[]> {
  const found: FileEntry[] = [];
  for await (const entry of walk(files, folder)) if (!entry.is_dir) found.push(entry);
  return found;
}

export const fileEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/file/view", noBody, (asked, device) => viewFile(asked, device)),

  // Pictures that can't be made smaller here stand for themselves; other files have no thumbnail.
  endpoint("GET", "/api/v1/file/thumbnail", noBody, async (asked, device) => {
    const recycled = asked.query.get("recycled");
    if (recycled) return (await recycledPicture(device.files, recycled, asked)) ?? noFile;
    const path = asked.query.get("path") ?? "";
    const size = Number(asked.query.get("size")) || 250;
    const picture = await device.files.picture(path);
    if (picture && (size <= SMALL || picture.isFilm))
      return { status: 200, headers: { ...KEPT_A_DAY, "content-type": "image/jpeg" }, bytes: drawSmall(picture) };
    const found = await entryOf(device.files, path);
    if (found?.file_type !== 1) return noFile;
    const small = !picture && (await thumbnailOf(realPath(device.files, found.path) ?? "", size));
    if (small) return { status: 200, headers: { ...KEPT_A_DAY, "content-type": "image/png" }, bytes: small };
    const whole = await viewFile(asked, device);
    return { ...whole, headers: { ...whole.headers, ...KEPT_A_DAY } };
  }),

  // One segment, the film as it is.
  endpoint("GET", "/api/v1/file/play/hls", noBody, async ({ query }, { files }) => {
    const found = await entryOf(files, query.get("path") ?? "");
    if (!found || found.is_dir || query.get("uni_key") !== uniKeyOf(found.path)) return noFile;
    const film = new URLSearchParams({ path: found.path, token: query.get("token") ?? "" });
    const lines = ["#EXTM3U", "#EXT-X-TARGETDURATION:3600", "#EXTINF:3600,", `/api/v1/file/view?${film.toString()}`];
    const headers = { "content-type": "application/vnd.apple.mpegurl", "x-play-mode": "hls" };
    return { status: 200, headers, bytes: [...lines, "#EXT-X-ENDLIST", ""].join("\n") };
  }),

  endpoint("POST", "/api/v1/file/play/close", noBody, () => ok()),

  endpoint(
    "POST",
    "/api/v1/file/detail",
    record({ path, include_more: or(flag, false), include_pipeline: or(flag, false) }),
    async ({ body }, device) => {
      const found = await entryOf(device.files, body.path);
      if (!found) return refusal(404, "file not found", { code: 60_001, type: "not_found" });
      const uni_key = uniKeyOf(found.path);
      if (found.is_dir || !(body.include_more || body.include_pipeline)) return ok({ ...found, uni_key });
      const more = {
        ...(body.include_more && (await moreOf(device.files, found))),
        ...(body.include_pipeline && { pipeline: stagesOf(device, found) }),
      };
      return ok({ ...found, uni_key, more });
    },
  ),

  endpoint(
    "POST",
    "/api/v1/file/list",
    record({
      path,
      index: or(count, 1),
      size: or(count, 50),
      types: optional(list(count)),
      sort_type: or(count, 0),
      sort_order: or(count, 0),
      skip_stat: or(flag, false),
    }),
    async ({ body: { path: folder, index, size, types, sort_type, sort_order, skip_stat } }, device) => {
      const { files } = device;
      const start = (Math.max(index, 1) - 1) * size;
      const order = ORDERS[sort_type] ?? "name";
      const page = await pageOf(files, folder, { start, size, types, order, isFalling: sort_order === 1 });
      if (!page) return refusal(404, "folder not found", { code: 60_004, type: "not_found" });
      // Names alone cost a device less.
      const light = (item: FileEntry) => ({ ...item, size: 0, created_at: 0, updated_at: 0, mtime: 0 });
      const content = skip_stat ? page.content.map(light) : page.content;
      return ok({ ...page, content: withTags(device, content), index, size });
    },
  ),

  endpoint("POST", "/api/v1/file/folder", record({ path, name: filledText(255) }), async ({ body }, { files }) => {
    const wanted = posix.join(body.path, body.name);
    const there = await entryOf(files, wanted);
    // One that is there already is as good as a new one.
    const made = there?.is_dir ? there : await createFolder(files, wanted).catch(() => undefined);
    return made ? ok(made) : refusal(409, "folder can't be created", { type: "conflict" });
  }),

  endpoint(
    "PUT",
    "/api/v1/file/rename",
    record({ old: from("old_path", path), renamed: from("new_path", path) }),
    async ({ body }, device) => {
      const { files } = device;
      if (await entryOf(files, body.renamed)) return refusal(409, "file exists", { code: 62_017, type: "conflict" });
      if (!(await renameEntry(files, body.old, body.renamed)))
        return refusal(404, "file not found", { code: 60_001, type: "not_found" });
      keepNotes(device, body.old, body.renamed);
      return ok();
    },
  ),

  endpoint(
    "POST",
    "/api/v1/file/search",
    record({
      keyword: text(2048),
      paths: or(list(path), []),
      types: or(list(count), [] as number[]),
      tags: or(list(text(256)), [] as string[]),
      sources: or(list(text(16)), ["name", "dir"]),
      size: or(count, 200),
    }),
    ({ body: { keyword, paths, types, tags, sources, size } }, device) => {
      const { files } = device;
      const fits = matcherOf(keyword);
      const plain = keyword.replaceAll(/^\*|\*$/g, "");
      const inNames = (item: FileEntry) => {
        const match_source = item.is_dir ? "dir" : "name";
        return sources.includes(match_source) && fits(item.filename) ? { match_source } : undefined;
      };
      const inContents = async (item: FileEntry) => {
        const { source, text: words } = await wordsIn(files, item);
        const isKnown = sources.includes(source) && !isUnprocessed(device, item.path, PIPELINE_OF[source]);
        const snippet = isKnown ? snippetOf(words, plain) : undefined;
        return snippet === undefined ? undefined : { match_source: source, snippet };
      };
      const looksInside = sources.includes("doc") || sources.includes("ocr");
      async function* hits() {
        for (const root of paths.length ? paths : ["/"])
          for await (const entries of foldersBelow(files, root))
            for (const item of withTags(device, entries)) {
              if (types.length > 0 && !types.includes(item.file_type)) continue;
              if (!tags.every((tag) => item.tags?.includes(tag))) continue;
              const match = inNames(item) ?? (looksInside && hasWords(item) ? await inContents(item) : undefined);
              if (match) yield { ...item, ...match };
            }
      }
      return eventStream(async function* () {
        let total = 0;
        for await (const item of hits()) {
          if (total >= size) {
            yield { event: "done", data: { total, truncated: true } };
            return;
          }
          total++;
          yield { event: "hit", data: { item } };
        }
        yield { event: "done", data: { total } };
      });
    },
  ),

  endpoint(
    "DELETE",
    "/api/v1/file/delete",
    record({ paths: wholeList(path), behavior: or(oneOf("trash", "delete"), "trash") }),
    ({ body }, { files }) =>
      eventStream(async function* () {
        const sums = await Promise.all(body.paths.map((gone) => sumOf(files, gone)));
        const sum = (name: keyof Sum) => sums.reduce((all, one) => all + one[name], 0);
        yield {
          event: "scan",
          data: { total_files: sum("files"), total_dirs: sum("folders"), total_size: sum("bytes") },
        };
        const done = { deleted_files: 0, deleted_size: 0, skipped_files: 0 };
        const tell = (current_path: string) => ({ event: "progress", data: { ...done, current_path } });
        for (const [at, gone] of body.paths.entries()) {
          const isForGood = body.behavior === "delete";
          // What is deleted for good goes file by file, so that whoever stops it keeps the others.
          const inside = isForGood ? await filesBelow(files, gone) : [];
          for (const { path: file, size } of inside) {
            if (!(await removeEntry(files, file))) continue;
            done.deleted_files++;
            done.deleted_size += size;
            yield tell(file);
          }
          const { files: count, bytes } = sums[at]!;
          if (!(await (isForGood ? removeEntry : recycleEntry)(files, gone))) done.skipped_files += Math.max(count, 1);
          else if (inside.length === 0) {
            done.deleted_files += count;
            done.deleted_size += bytes;
          }
          yield tell(gone);
        }
        yield { event: "done", data: done };
      }),
  ),
];
