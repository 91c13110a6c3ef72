import { type Device, keptFor } from "./device.ts";

type Tag = { id: number; name: string; color?: string };
/** The catalogue, and the files by tag. */
export const tagsOf = keptFor(() => ({ catalogue: new Map<number, Tag>(), files: new Map<number, Set<string>>() }));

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
