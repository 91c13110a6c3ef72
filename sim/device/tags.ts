import type { Device } from "./device.ts";
import { rememberedFor } from "./remembered.ts";

type Tag = { id: number; name: string; color?: string };
/** The catalogue, and the files by tag. */
export const tagsOf = rememberedFor("tags", () => ({
  catalogue: new Map<number, Tag>(),
  files: new Map<number, Set<string>>(),
}));

/** One that nothing in the list has, also after some of it was deleted. */
export const freeId = (list: ReadonlyMap<number, unknown>): number => Math.max(0, ...list.keys()) + 1;

/** Entries name their tags. */
export function withTags<E extends { path: string }>(
  device: Device,
  entries: readonly E[],
): (E & { tags?: string[] })[] {
  const { catalogue, files } = tagsOf(device);
  if (files.size === 0) return [...entries];
  return entries.map((entry) => {
    const tags = [...files].flatMap(([id, paths]) => (paths.has(entry.path) ? (catalogue.get(id)?.name ?? []) : []));
    return tags.length > 0 ? { ...entry, tags } : entry;
  });
}
