import {
  count,
  dictionary,
  filledText,
  list,
  optional,
  or,
  record,
  text,
  type ReadBy,
  wholeList,
} from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { inLanguageOf } from "../chinese/in-language.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { ALBUMS } from "../files/device-files.ts";
import { CAMERA_FOLDER } from "../files/drawn/drawn-pictures.ts";
import { hiddenJson } from "../files/hidden-json.ts";
import { kindOf } from "../files/kinds.ts";
import { ok, refusal } from "../replies.ts";

const path = filledText(8192);
const album = record({
  id: count,
  title: text(200),
  created_at: count,
  cover_path: optional(path),
  /** When each was added, in milliseconds. */
  members: dictionary(count, 200_000),
});
type Album = ReadBy<typeof album>;

const LONGEST_TITLE = 30;
const gone = refusal(404, "no such album", { code: 66_004 });

export const albumsOf = keptFor((device) =>
  hiddenJson(device.files, ALBUMS, record({ next: count, albums: list(album) }), () => ({ next: 1, albums: [] })),
);

/** The first time somebody looks, a device with pictures has albums of all kinds. */
const filled = keptFor(async (device) => {
  const kept = albumsOf(device);
  const folder = kept.value.next === 1 ? await device.files.folder(CAMERA_FOLDER) : undefined;
  const pictures = folder?.files.in("taken").filter(({ created_at }) => created_at > 0) ?? [];
  if (pictures.length < 100) return;
  const now = device.world.now();
  const from = (start: number, length: number) =>
    Object.fromEntries(pictures.slice(start, start + length).map((entry) => [entry.path, now]));
  const add = (title: string, members: Record<string, number>) => {
    const [cover_path] = Object.keys(members);
    kept.value.albums.push({
      id: kept.value.next++,
      title: inLanguageOf(device, title),
      created_at: now,
      members,
      ...(cover_path && { cover_path }),
    });
  };
  const third = Math.floor(pictures.length / 3);
  add("Summer at the lake", from(third, 214));
  add("Everything of 2022", from(2 * third, 5000));
  add("奶奶的八十岁生日", from(third + 400, 58));
  add("For the kitchen", {});
  kept.save();
});

/** Pictures that are gone are in no album, and back in theirs when they come back. */
async function picturesOf({ files }: Device, { members }: Pick<Album, "members">): Promise<string[]> {
  const everything = await files.everything();
  return Object.keys(members).filter((at) => everything.get(at));
}

async function rowOf(device: Device, { members, cover_path: chosen, ...shown }: Album) {
  const there = await picturesOf(device, { members });
  const cover = chosen !== undefined && there.includes(chosen) ? chosen : there.at(-1);
  return {
    ...shown,
    ...(cover && { cover_path: cover, cover_type: kindOf(cover) === 2 ? "video" : "image" }),
    item_count: there.length,
    has_cover: cover !== undefined,
  };
}

function titleOf(given: string, albums: readonly Album[], id?: number): string | ReturnType<typeof refusal> {
  const title = given.trim();
  if (!title) return refusal(400, "", { code: 66_001 });
  if (title.length > LONGEST_TITLE) return refusal(400, "", { code: 66_002 });
  if (albums.some((known) => known.title === title && known.id !== id)) return refusal(409, "", { code: 66_003 });
  return title;
}

const find = (device: Device, id: string) => albumsOf(device).value.albums.find((known) => known.id === Number(id));

export const albumEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/album", noBody, async (_, device) => {
    await filled(device);
    const rows = albumsOf(device).value.albums.map((each) => rowOf(device, each));
    return ok({ items: await Promise.all(rows) });
  }),
  endpoint("POST", "/api/v1/album", record({ title: text(1000) }), async ({ body }, device) => {
    await filled(device);
    const { value, save } = albumsOf(device);
    const title = titleOf(body.title, value.albums);
    if (typeof title !== "string") return title;
    const made = { id: value.next++, title, created_at: device.world.now(), members: {} };
    value.albums.unshift(made);
    save();
    return ok(await rowOf(device, made));
  }),
  endpoint(
    "PUT",
    "/api/v1/album/:id",
    record({ title: optional(text(1000)), cover_path: optional(path) }),
    async ({ params, body }, device) => {
      const { value, save } = albumsOf(device);
      const known = find(device, params.id);
      if (!known) return gone;
      const title = body.title === undefined ? known.title : titleOf(body.title, value.albums, known.id);
      if (typeof title !== "string") return title;
      Object.assign(known, { title, ...(body.cover_path && { cover_path: body.cover_path }) });
      save();
      return ok(await rowOf(device, known));
    },
  ),
  endpoint("DELETE", "/api/v1/album/:id", noBody, ({ params }, device) => {
    const { value, save } = albumsOf(device);
    const at = value.albums.findIndex((known) => known.id === Number(params.id));
    if (at < 0) return gone;
    value.albums.splice(at, 1);
    save();
    return ok();
  }),

  endpoint("GET", "/api/v1/album/:id/items", noBody, async ({ params, query }, device) => {
    const known = find(device, params.id);
    if (!known) return gone;
    const [limit, offset] = [Number(query.get("limit")) || 200, Number(query.get("offset")) || 0];
    const all = await picturesOf(device, known);
    const page = await Promise.all(all.slice(offset, offset + limit).map((at) => device.files.entry(at)));
    const items = page.flatMap((entry) =>
      entry
        ? {
            path: entry.path,
            type: entry.file_type === 2 ? "video" : "image",
            taken_at: entry.created_at,
            added_at: known.members[entry.path],
          }
        : [],
    );
    const next_offset = Math.min(offset + limit, all.length);
    return ok({ items, total: all.length, has_more: next_offset < all.length, next_offset });
  }),
  endpoint(
    "POST",
    "/api/v1/album/:id/items",
    record({ items: wholeList(record({ path, type: or(text(16), "") })) }),
    ({ params, body }, device) => {
      const known = find(device, params.id);
      if (!known) return gone;
      for (const item of body.items) known.members[item.path] ??= device.world.now();
      albumsOf(device).save();
      return ok({ id: known.id });
    },
  ),
  endpoint("DELETE", "/api/v1/album/:id/items", record({ paths: wholeList(path) }), ({ params, body }, device) => {
    const known = find(device, params.id);
    if (!known) return gone;
    const left = new Set(body.paths);
    known.members = Object.fromEntries(Object.entries(known.members).filter(([at]) => !left.has(at)));
    albumsOf(device).save();
    return ok();
  }),
];
