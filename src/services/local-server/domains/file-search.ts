import { nasFileItem, type NasFileItem, readableName } from "#shared/device-files.ts";
import {
  constant,
  count,
  filledText,
  numeric,
  flag,
  isRecord,
  list,
  mapped,
  oneOf,
  openRecord,
  optional,
  or,
  record,
  text,
  wholeList,
  wholeListOrNull,
  within,
  type ReadBy,
} from "#shared/readers.ts";
import { nameOnDevice } from "#src/utils/device-files/paths.ts";
import type { LocalServerCore } from "../core.ts";
import { call, run, withQuery } from "../device-call.ts";
import { ReplacementContractUnavailableError } from "../errors.ts";
import type { SseOptions } from "../events/event-stream.ts";
import { pathBelongsToRoot } from "../nas-spaces.ts";
import { absoluteDevicePath } from "./device-paths.ts";

/** Devices take "*", "?" and "[" for patterns; users mean the characters. */
export function normalizeFileSearchKeyword(keyword = ""): string {
  return /[*?[]/.test(keyword) ? `*${keyword.replace(/[*?[]/g, "[$&]")}*` : keyword;
}

export type FileSearch = {
  keyword?: string | undefined;
  paths?: readonly string[] | undefined;
  types?: readonly number[] | undefined;
  /** By their names. */
  tags?: readonly string[] | undefined;
  is_all?: boolean | undefined;
  sources?: readonly ("name" | "ocr" | "doc" | "dir")[] | undefined;
  size?: number | undefined;
};

export type FileSearchOptions = Omit<SseOptions, "onEvent"> & { onHit?: ((item: NasFileItem) => void) | undefined };

/** Whatever the device says at the end, the hits are there. */
const searchEnd = or(openRecord({ truncated: or(flag, false) }), { truncated: false });

/** Hands over each hit as the device finds it. */
export function streamSearchFiles(core: LocalServerCore, search: FileSearch, options: FileSearchOptions = {}) {
  const { onHit, ...events } = options;
  const { keyword, paths, is_all = false } = search;
  const body = {
    ...search,
    // A name that was copied from a Mac has its letters taken apart, unlike those on the device.
    keyword: normalizeFileSearchKeyword(keyword && nameOnDevice(keyword)),
    is_all,
    ...(paths && { paths: paths.map(core.normalizeNasPath) }),
  };
  const onEvent = (event: string, data: unknown) => {
    const item = event === "hit" && isRecord(data) ? nasFileItem(data["item"]) : undefined;
    if (item) onHit?.(item);
  };
  return run(core, call("POST", "/api/v1/file/search", { body, events: { ...events, onEvent }, reads: searchEnd }));
}

const semanticRequest = record({
  query: filledText(2048),
  type: oneOf("image", "document", "all"),
  limit: within(1, 50),
  allowed_paths: (paths) => (paths === undefined ? [] : wholeList(absoluteDevicePath, 64)(paths)),
});

export type SemanticSearch = {
  query: string;
  type?: "image" | "document" | "all" | undefined;
  limit?: number | undefined;
  allowed_paths?: readonly string[] | undefined;
};

const semanticItem = record({
  type: oneOf("image", "document"),
  path: absoluteDevicePath,
  filename: mapped(text(1024), readableName),
  score: numeric,
  snippet: optional(text()),
  model: optional(text(256)),
});
export type SemanticSearchItem = ReadBy<typeof semanticItem>;

const semanticResult = record({
  contract_version: constant(1),
  items: wholeListOrNull(semanticItem, 50),
  total: count,
  searched_types: wholeList(oneOf("image", "document"), 2),
  partial: constant(false),
});
export type SemanticSearchResult = ReadBy<typeof semanticResult>;

const SEMANTIC = "file.semantic-search.v1";

/** Finds files by what they are about. An answer that breaks the limits of the search isn't used. */
export async function semanticSearch(core: LocalServerCore, search: SemanticSearch): Promise<SemanticSearchResult> {
  const { type = "all", limit = 20 } = search;
  const asked = semanticRequest({ ...search, type, limit });
  if (!asked) throw new Error("invalid semantic search request");
  await requireContract(core, SEMANTIC);
  const types = type === "all" ? ["image", "document"] : [type];
  const roots = search.allowed_paths;
  const body = { contract_version: 1, query: asked.query, type, limit, ...(roots && { allowed_paths: roots }) };
  const answered = call("POST", "/api/v1/file/semantic-search", {
    body,
    requiredContract: SEMANTIC,
    changesNothing: true,
    unreadable: "invalid semantic search response",
    reads: (answer) => {
      const result = semanticResult(answer);
      const holds =
        result &&
        result.items.length <= limit &&
        result.total >= result.items.length &&
        result.searched_types.toSorted().join() === types.toSorted().join() &&
        result.items.every(
          (item) => types.includes(item.type) && (!roots || roots.some((root) => pathBelongsToRoot(item.path, root))),
        );
      return holds ? result : undefined;
    },
  });
  return run(core, answered);
}

export async function requireContract(core: LocalServerCore, contract: string): Promise<void> {
  if (!(await core.supportsReplacementContract(contract))) throw new ReplacementContractUnavailableError(contract);
}

const recentItem = record({
  filename: mapped(text(1024), readableName),
  path: absoluteDevicePath,
  is_dir: flag,
  size: count,
  file_type: count,
  created_at: count,
  updated_at: count,
  accessed_at: count,
});
export type RecentActivityItem = ReadBy<typeof recentItem>;

const recentAnswer = record({ contract_version: constant(1), items: wholeListOrNull(recentItem, 50), total: count });
const RECENT = "file.recent-activity.v1";

/** The files that were used last. */
export async function getRecentFiles(core: LocalServerCore, limit = 20): Promise<(RecentActivityItem | NasFileItem)[]> {
  const older = call("GET", withQuery("/api/v1/file/recent", { limit }), {
    reads: (answer) => list(nasFileItem)(isRecord(answer) ? answer["content"] : answer) ?? [],
  });
  if (!(await core.supportsReplacementContract(RECENT))) return run(core, older);
  if (!within(1, 50)(limit)) throw new Error("invalid recent activity limit");
  const recent = call("GET", withQuery("/api/v1/file/recent-activity", { limit }), {
    requiredContract: RECENT,
    unreadable: "invalid recent activity response",
    reads: (answer) => {
      const read = recentAnswer(answer);
      return read && read.items.length <= limit && read.total >= read.items.length ? read.items : undefined;
    },
  });
  return run(core, recent).catch((error: unknown) => {
    if (!(error instanceof ReplacementContractUnavailableError)) throw error;
    // The device has it, but not on the way that leads there now.
    return run(core, older);
  });
}
