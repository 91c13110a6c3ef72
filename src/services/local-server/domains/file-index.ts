import {
  anything,
  filledText,
  numeric,
  flag,
  list,
  listOrNull,
  openRecord,
  optional,
  or,
  record,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import { call, type CallLimits, domain, withQuery } from "../device-call.ts";
import { normalizeNasPath } from "../file-addresses.ts";
import { withTotal } from "./readers.ts";

const path = filledText(8192);
const rows = or(list(openRecord({})), []);

const indexRow = openRecord({
  path,
  name: or(text(1024), ""),
  size: optional(numeric),
  file_type: optional(numeric),
  created_at: optional(numeric),
  uni_key: optional(text(512)),
  thumbnail_url: optional(path),
  preview_text: optional(text()),
  tags: optional(anything),
});
const indexPage = withTotal(
  "items",
  openRecord({ items: or(list(indexRow), []), total: or(numeric, 0), size: optional(numeric) }),
);

const mediaPage = openRecord({ items: or(list(openRecord({ path })), []) });
const buckets = openRecord({ buckets: rows, total: optional(numeric) });
const timeBuckets = openRecord({ time_buckets: optional(listOrNull(openRecord({}))), total: optional(numeric) });
const semanticHits = openRecord({ hits: rows });

const similarHit = record({
  /** The folder that holds the file. */
  path,
  name: filledText(1024),
  file_id: or(text(512), ""),
  file_type: or(numeric, 1),
  size: or(numeric, 0),
  created_at: or(numeric, 0),
  /** From the picture that was asked for; smaller is more alike. */
  distance: optional(numeric),
});
export type AIVectorSearchHit = ReadBy<typeof similarHit>;
const similarHits = openRecord({ hits: or(list(similarHit), []), distance_max: optional(numeric) });

const imageText = openRecord({
  found: or(flag, false),
  text: or(text(), ""),
  lines: or(list(openRecord({ text: text() })), []),
  ocr_at: or(numeric, 0),
});

export type FileIndexQuery = CallLimits & {
  types: readonly number[];
  paths?: readonly string[] | undefined;
  agent_id?: string | undefined;
  scope?: "user" | "all" | undefined;
  sort_type?: number;
  sort_order?: number;
  page?: number;
  size?: number;
};
export type MediaTimelineQuery = {
  types: readonly number[];
  paths?: readonly string[] | undefined;
  size?: number | undefined;
  order?: "asc" | "desc" | undefined;
};
export type MediaBucketQuery = {
  types: readonly number[];
  source?: string | undefined;
  agent_id?: string | undefined;
  group_by?: "day" | "month" | undefined;
};

/** What the device has found out about its files. */
export const createFileIndexDomain = domain({
  nasFileIndexDBList: ({ types, paths, agent_id, scope, ...asked }: FileIndexQuery) => {
    const narrowed = { ...(paths?.length && { paths }), ...(agent_id && { agent_id }), ...(scope && { scope }) };
    const { sort_type = 5, sort_order = 1, page = 1, size = 100, signal, timeoutMs } = asked;
    return call("POST", "/api/v1/file/index/dblist", {
      signal,
      timeoutMs,
      body: { types, ...narrowed, sort_type, sort_order, page, size },
      changesNothing: true,
      reads: indexPage,
    });
  },
  nasFileIndexTimeBuckets: (request: Record<string, unknown>) =>
    call("POST", "/api/v1/file/index/time-buckets", { body: request, changesNothing: true, reads: timeBuckets }),
  aiSearchByIndex: (search: { q: string; limit?: number | undefined }) =>
    call("POST", "/api/v1/file/index/ai-search", { body: search, changesNothing: true, reads: semanticHits }),
  searchSimilarImages: (search: { path: string; limit?: number | undefined }) =>
    call("POST", "/api/v1/file/index/similar-images", { body: search, changesNothing: true, reads: similarHits }),
  /** The text that the device reads in a picture. */
  getImageOcr: (image: string) =>
    call("GET", withQuery("/api/v1/file/index/ocr-result", { path: normalizeNasPath(image) }), { reads: imageText }),

  getMediaTimeline: (request: MediaTimelineQuery) =>
    call("POST", "/api/v1/media/timeline", { body: request, changesNothing: true, reads: mediaPage }),
  getMediaTimelineBuckets: ({ types, source, agent_id, group_by = "month" }: MediaBucketQuery) =>
    call("GET", withQuery("/api/v1/media/timeline/buckets", { types, source, agent_id, group_by }), { reads: buckets }),
});
