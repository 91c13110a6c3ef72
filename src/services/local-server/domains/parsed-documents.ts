import { constant, count, isRecord, matching, optional, record, text, within, type ReadBy } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { withQuery } from "../device-call.ts";
import { LocalServerError } from "../errors.ts";
import { isMissingListError } from "../missing-route.ts";

const READ_MS = 35_000;
const MOST_PAGES = 10_000;
const LARGEST_CHUNK = 65_536;
const FORM = "canonical-markdown";
/** The device's code for a file of which it makes no text. */
const NO_TEXT = 64_000;

/** "supported" is the answer to the question alone; the others say why there is no text, or not that version of it. */
const STATES = ["supported", "pending", "processing", "failed", "unsupported", "changed"] as const;

export type ParsedDocumentRequest = {
  /** Asks only whether the device makes such texts. */
  capabilityOnly?: boolean | undefined;
  offset?: number | undefined;
  /** The versions that the chunks before had. */
  sourceVersion?: string | undefined;
  artifactVersion?: string | undefined;
  signal?: AbortSignal | undefined;
};

const version = matching(/^[\w.:+/=-]{1,256}$/);
const chunk = record({
  status: constant("ready"),
  content: text(Infinity),
  source_version: version,
  artifact_version: version,
  offset: count,
  next_offset: count,
  body_bytes: count,
  eof: (value) => (typeof value === "boolean" ? value : undefined),
  page_count: optional(within(1, MOST_PAGES)),
});
type Chunk = ReadBy<typeof chunk>;

export type ParsedDocumentChunk =
  | { status: (typeof STATES)[number] }
  | {
      status: "ready";
      content: string;
      sourceVersion: string;
      artifactVersion: string;
      /** Places in the text, counted in bytes. */
      offset: number;
      nextOffset: number;
      bodyBytes: number;
      eof: boolean;
      /** Pages are missing from the text. */
      partial: boolean;
      pageCount?: number;
    };

/** A device file as text, in pieces that belong to one version of it. */
async function getParsedDocumentChunk(
  core: LocalServerCore,
  path: string,
  { capabilityOnly, offset = 0, sourceVersion, artifactVersion, signal }: ParsedDocumentRequest = {},
): Promise<ParsedDocumentChunk> {
  const asked = capabilityOnly
    ? { capabilities: 1 }
    : {
        path: core.normalizeNasPath(path),
        offset,
        source_version: sourceVersion,
        artifact_version: artifactVersion,
      };
  await core.ensureAuth();
  const address = withQuery("/api/v1/file/content", { representation: FORM, ...asked });
  const answer = await core.request(address, { timeoutMs: READ_MS, signal }).catch((error: unknown) => {
    const isUnsupported = (error instanceof LocalServerError && error.code === NO_TEXT) || isMissingListError(error);
    if (capabilityOnly && isUnsupported) return undefined;
    throw error;
  });
  return parsedDocumentChunk(answer, offset, { sourceVersion, artifactVersion });
}

export function parsedDocumentChunk(
  answer: unknown,
  offset: number,
  pinned: Pick<ParsedDocumentRequest, "sourceVersion" | "artifactVersion"> = {},
): ParsedDocumentChunk {
  if (!isRecord(answer) || answer["representation"] !== FORM) return { status: "unsupported" };
  const state = STATES.find((known) => known === answer["status"]);
  if (state) return { status: state };
  const read = chunk(answer);
  if (!read || !isConsistent(read, offset)) throw new Error("Invalid parsed document chunk");
  const { content, source_version, artifact_version, next_offset, body_bytes, eof, page_count } = read;
  const length = new TextEncoder().encode(content).length;
  if (length > LARGEST_CHUNK || length !== next_offset - offset)
    throw new Error("Invalid parsed document byte offsets");
  const isOther = (wanted: string | undefined, got: string) => wanted !== undefined && wanted !== got;
  if (isOther(pinned.sourceVersion, source_version) || isOther(pinned.artifactVersion, artifact_version))
    return { status: "changed" };
  return {
    status: "ready",
    content,
    sourceVersion: source_version,
    artifactVersion: artifact_version,
    offset,
    nextOffset: next_offset,
    bodyBytes: body_bytes,
    eof,
    partial: hasGaps(answer["visual_evidence"]),
    ...(page_count !== undefined && { pageCount: page_count }),
  };
}

const isConsistent = ({ offset, next_offset, body_bytes, eof }: Chunk, asked: number): boolean =>
  offset === asked &&
  offset <= next_offset &&
  next_offset <= body_bytes &&
  eof === (next_offset === body_bytes) &&
  (eof || next_offset > offset);

function hasGaps(evidence: unknown): boolean {
  const { untranscribed_visual_pages: unread, cloud_image_inventory_unknown: unknown } = isRecord(evidence)
    ? evidence
    : {};
  return [unread, unknown].map(pagesIn).some((pages) => pages.length > 0);
}

function pagesIn(value: unknown): unknown[] {
  // Devices say null for an empty list.
  if (value === undefined || value === null) return [];
  const isPages =
    Array.isArray(value) &&
    value.length <= MOST_PAGES &&
    value.every((page, at) => within(1, MOST_PAGES)(page) && (at === 0 || page > value[at - 1]));
  if (!isPages) throw new Error("Invalid parsed document coverage");
  return value;
}

export const createParsedDocumentsDomain = (core: LocalServerCore) => ({
  getParsedDocumentChunk: (path: string, request?: ParsedDocumentRequest) =>
    getParsedDocumentChunk(core, path, request),
});
