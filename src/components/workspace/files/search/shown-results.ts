import { FileType } from "#shared/device-files.ts";
import type { FoundFile } from "#src/services/device-files/search.ts";
import { fileTypeToCategory, inferFileType } from "#src/utils/device-files/kinds.ts";

export const SEARCH_TABS = ["all", "keyword", "content", "semantic"] as const;
export type SearchTab = (typeof SEARCH_TABS)[number];
export const SEARCH_KINDS = ["all", "image", "video", "audio", "document", "other"] as const;
export type SearchKind = (typeof SEARCH_KINDS)[number];
export const SEARCH_ORDERS = ["relevance", "time", "name", "size", "type"] as const;
export type SearchOrder = (typeof SEARCH_ORDERS)[number];

/** What the device is asked for. */
export const TYPE_TO_NUMS: Partial<Record<SearchKind, readonly number[]>> = {
  image: [FileType.Image],
  video: [FileType.Video],
  audio: [FileType.Audio],
  document: [FileType.Document],
  other: [FileType.Archive, FileType.Application, FileType.Torrent, FileType.Other],
};

type Choice = { tab: SearchTab; kind: SearchKind; order: SearchOrder; locale: string };
type Found = { byWords: readonly FoundFile[]; byMeaning: readonly FoundFile[] };

const kindOf = ({ filename, file_type: type }: FoundFile) => inferFileType(filename, type);
const isOfKind = (item: FoundFile, kind: SearchKind): boolean => {
  if (kind === "all") return true;
  const category = fileTypeToCategory(kindOf(item));
  return !item.is_dir && (category === kind || (kind === "other" && category === "archive"));
};
const changedAt = ({ updated_at, created_at }: FoundFile) => updated_at || created_at;

/** So many that only fit by their meaning stand before what has the words themselves; the others are folded. */
const MOST_MEANINGS = 3;

/** Leaves out what is far in meaning, in the device's order, where files have the very words. */
export function withoutFarMeanings(shown: readonly FoundFile[], { byWords, byMeaning }: Found): readonly FoundFile[] {
  const exact = new Set(byWords.map(({ path }) => path));
  const far = byMeaning.filter(({ path }) => !exact.has(path)).slice(MOST_MEANINGS);
  const left = new Set(exact.size > 0 && far.length > 1 ? far.map(({ path }) => path) : []);
  return left.size > 0 ? shown.filter(({ path }) => !left.has(path)) : shown;
}

/** Each file once; what was found by its meaning comes first. */
export function shownResults(
  { byWords, byMeaning }: Found,
  { tab, kind, order, locale }: Choice,
): readonly FoundFile[] {
  const inContent = ({ matchSource }: FoundFile) => matchSource === "ocr" || matchSource === "doc";
  const ofTab = {
    all: () =>
      [...new Map([...byMeaning, ...byWords].toReversed().map((item) => [item.path, item])).values()].toReversed(),
    keyword: () => byWords.filter((item) => !inContent(item)),
    content: () => byWords.filter(inContent),
    semantic: () => byMeaning,
  }[tab]();
  const shown = ofTab.filter((item) => isOfKind(item, kind));
  if (order === "relevance") return shown;
  const names = new Intl.Collator(locale, { numeric: true });
  return shown.toSorted(
    {
      name: (one: FoundFile, other: FoundFile) => names.compare(one.filename, other.filename),
      size: (one: FoundFile, other: FoundFile) => other.size - one.size,
      type: (one: FoundFile, other: FoundFile) => kindOf(one) - kindOf(other),
      time: (one: FoundFile, other: FoundFile) => changedAt(other) - changedAt(one),
    }[order],
  );
}
