import { create } from "zustand";
import { snKey } from "#shared/device-serial.ts";
import { type FileTag, itemTags } from "#src/services/local-server/domains/file-tags.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { standingNow, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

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

/** A file may carry a tag by its name alone. */
export const isSameTag = (one: FileTag, other: FileTag): boolean => one.id === other.id || one.name === other.name;
export const hasTag = (tags: unknown, tag: FileTag): boolean => itemTags(tags).some((one) => isSameTag(one, tag));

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
    tell({ tags: await client.listFileTags(), isLoading: false, hasFailed: false });
  } catch (error) {
    console.warn("[files] the device's tags can't be read:", error);
    tell({ ...NO_TAGS, hasFailed: true });
  }
}

export const tellTagsChanged = (): boolean => window.dispatchEvent(new Event(FILE_TAGS_CHANGED_EVENT));
