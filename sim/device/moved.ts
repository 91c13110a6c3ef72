import { posix } from "node:path";
import type { Device } from "./device.ts";
import { albumsOf } from "./endpoints/albums.ts";
import { favorites } from "./endpoints/photos.ts";
import { tagsOf } from "./tags.ts";

/** What people have noted of their files stays with them when a file, or a folder around it, gets another place or name. */
export function keepNotes(device: Device, from: string, to: string): void {
  const placeOf = (path: string) =>
    path === from || path.startsWith(`${from}/`) ? posix.join(to, path.slice(from.length)) : path;
  const hasAny = (paths: Iterable<string>) => [...paths].some((path) => placeOf(path) !== path);

  const { files } = tagsOf(device);
  for (const [tag, paths] of files) if (hasAny(paths)) files.set(tag, new Set([...paths].map(placeOf)));

  const liked = favorites(device);
  if (hasAny(liked.keys())) {
    const all = [...liked.values()].map((one) => ({ ...one, path: placeOf(one.path) }));
    liked.clear();
    for (const one of all) liked.set(one.path, one);
  }

  const { value, save } = albumsOf(device);
  const changed = value.albums.filter(({ members }) => hasAny(Object.keys(members)));
  for (const album of changed) {
    album.members = Object.fromEntries(Object.entries(album.members).map(([path, added]) => [placeOf(path), added]));
    if (album.cover_path) album.cover_path = placeOf(album.cover_path);
  }
  if (changed.length > 0) save();
}
