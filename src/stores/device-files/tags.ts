import { create } from "zustand";
import { isRecord } from "#shared/readers.ts";
import { snKey } from "#shared/device-serial.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { standingNow, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

/** A mark that files can carry. Devices keep the names on the files. */
export type FileTag = { id: string; name: string; color?: string; count?: number };

export const TAG_COLORS = [
  "#b63325",
  "#c46a1c",
  "#a98a12",
  "#3f8f63",
  "#2f7fa8",
  "#3c6fc4",
  "#7a5bc0",
  "#a8578e",
] as const;
export const FIRST_TAG_COLOR: string = TAG_COLORS[5];
/** After every change of a tag, or of the tags of a file. */
export const FILE_TAGS_CHANGED_EVENT = "morvane:file-tags-changed";

const text = (value: unknown): string | undefined => (typeof value === "string" && value.trim() ? value : undefined);
const identifier = (value: unknown): string | undefined =>
  typeof value === "number" && Number.isFinite(value) ? String(value) : text(value);
const number = (value: unknown): number | undefined =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;

function tagOf(raw: Readonly<Record<string, unknown>>, id: string, name: string): FileTag {
  const [color, count] = [text(raw["color"]), number(raw["count"]) ?? number(raw["file_count"])];
  return { id, name, ...(color && { color }), ...(count !== undefined && { count }) };
}

export function normalizeFileTags(payload: unknown): FileTag[] {
  const lists = isRecord(payload)
    ? [payload["tags"], payload["items"], payload["content"], payload["list"]]
    : [payload];
  const tags = new Map<string, FileTag>();
  for (const raw of (lists.find(Array.isArray) as unknown[] | undefined) ?? []) {
    if (!isRecord(raw)) continue;
    const name = text(raw["name"]) ?? text(raw["label"]) ?? text(raw["title"]);
    const id = identifier(raw["id"]) ?? identifier(raw["slug"]) ?? name;
    if (name !== undefined && id !== undefined && !tags.has(id)) tags.set(id, tagOf(raw, id, name));
  }
  return [...tags.values()];
}

export function normalizeItemTags(tags: unknown): FileTag[] {
  if (!Array.isArray(tags)) return [];
  return (tags as unknown[]).flatMap((raw) => {
    if (typeof raw === "string") return { id: raw, name: raw };
    if (!isRecord(raw)) return [];
    const { id: given, name } = raw;
    const id = identifier(given);
    return id === undefined || typeof name !== "string" ? [] : tagOf(raw, id, name);
  });
}

/** A file may carry a tag by its name alone. */
export const isSameTag = (one: FileTag, other: FileTag): boolean => one.id === other.id || one.name === other.name;
export const hasTag = (tags: unknown, tag: FileTag): boolean =>
  normalizeItemTags(tags).some((one) => isSameTag(one, tag));

type Catalogue = { tags: readonly FileTag[]; isLoading: boolean; hasFailed: boolean };
export const NO_TAGS: Catalogue = { tags: [], isLoading: false, hasFailed: false };

/** By device. */
export const useFileTags = create<Readonly<Record<string, Catalogue>>>(() => ({}));
subscribeSessionEpochBoundary(() => useFileTags.setState({}, true));

const latest = new Map<string, symbol>();

/** Only the last answer counts. A list that couldn't be read is none: an old one would lie. */
export async function reloadFileTags(client: LocalServerClient): Promise<void> {
  const key = snKey(client.deviceSn);
  const own = Symbol(key);
  latest.set(key, own);
  const { take } = standingNow(() => latest.get(key) === own);
  const tell = (next: Catalogue) => take(next, (told) => useFileTags.setState({ [key]: told }));
  useFileTags.setState((all) => ({ [key]: { ...(all[key] ?? NO_TAGS), isLoading: true } }));
  try {
    tell({ tags: normalizeFileTags(await client.listFileTags()), isLoading: false, hasFailed: false });
  } catch (error) {
    console.warn("[files] the device's tags can't be read:", error);
    tell({ ...NO_TAGS, hasFailed: true });
  }
}

export const tellTagsChanged = (): boolean => window.dispatchEvent(new Event(FILE_TAGS_CHANGED_EVENT));
