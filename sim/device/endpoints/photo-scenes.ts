import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { sceneOf } from "../files/drawn/draw.ts";
import type { FileEntry } from "../files/entry.ts";
import { FACES } from "../people/faces.ts";
import { ok } from "../replies.ts";
import { indexed } from "./file-index.ts";

const SCENES: Record<string, readonly string[]> = {
  food: ["breakfast", "ice-cream", "picnic", "pumpkin-soup"],
  travel: ["balloons", "bay", "car", "dunes", "hut-path", "north", "sails", "tent-stars", "tram", "waterfall"],
  family: [...Object.keys(FACES).filter((name) => !name.startsWith("cat")), "two-on-the-jetty"],
  receipt: ["receipt"],
  workspace: ["kitchen"],
  other: ["butterfly", "stove", "rain-window"],
};
const categories = new Map(Object.entries(SCENES).flatMap(([id, names]) => names.map((name) => [name, id] as const)));

const known = keptFor(() => ({ version: -1, found: new Map<string, FileEntry[]>() }));

/** The newest first. Scans are told by their name, as nothing else is known of them. */
async function sorted(device: Device): Promise<ReadonlyMap<string, readonly FileEntry[]>> {
  const cache = known(device);
  const { version } = await device.files.everything();
  if (cache.version === version) return cache.found;
  cache.version = version;
  cache.found = new Map();
  for (const entry of (await indexed(device, { types: [1] })).toReversed()) {
    const picture = device.files.drawn?.find(entry.path);
    const id = picture && (entry.filename.startsWith("Scan ") ? "document" : categories.get(sceneOf(picture)));
    if (!id) continue;
    const entries = cache.found.get(id) ?? [];
    entries.push(entry);
    cache.found.set(id, entries);
  }
  return cache.found;
}

/** What a device's models make of its pictures. */
export const photoSceneEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/file/index/category-counts", noBody, async (_, device) => {
    const found = [...(await sorted(device))].map(([id, entries]) => ({
      id,
      count: entries.length,
      cover_file_path: entries[0]?.path,
      cover_file_name: entries[0]?.filename,
    }));
    return ok({ categories: found.toSorted((a, b) => b.count - a.count) });
  }),
  endpoint("GET", "/api/v1/file/index/list-by-category", noBody, async ({ query }, device) => {
    const category = query.get("category") ?? "";
    const entries = (await sorted(device)).get(category) ?? [];
    const start = Number(query.get("offset")) || 0;
    const page = entries.slice(start, start + (Number(query.get("limit")) || 100));
    const items = page.map(({ path, filename, file_type, created_at }) => ({
      file_id: path,
      path,
      file_name: filename,
      file_type,
      created_at,
    }));
    return ok({ total: entries.length, category, items });
  }),
];
