import type { LocalServerClient, ParsedDocumentChunk } from "#src/services/local-server/index.ts";

/** How much of a long document's text is read before the reader has come near its end. */
const PARSED_READ_STEP_BYTES = 512 * 1024;
const MOST_MS = 60_000;

const READABLE = /\.(?:pdf|docx?|rtf|odt|xlsx?|xlsm|ods|csv|tsv|pptx?|odp|epub|html?)$/i;
/** Whether devices make a text of such a file. */
export const canReadParsedDocument = (filename: string): boolean => READABLE.test(filename);

/** Where a text goes on, in the versions that the part before had. */
export type ParsedContinuation = {
  offset: number;
  bodyBytes: number;
  sourceVersion: string;
  artifactVersion: string;
};
export type ParsedSource = {
  status: "ready";
  text: string;
  /** Pictures of some pages are missing from the text. */
  partial: boolean;
  pageCount?: number | undefined;
  sourceVersion: string;
  limited: boolean;
  next?: ParsedContinuation;
};
type Unready = { status: Exclude<ParsedDocumentChunk["status"], "ready"> };
export type ParsedResult = ParsedSource | Unready;

type Reader = Partial<Pick<LocalServerClient, "getParsedDocumentChunk">>;

/** The text that the device has made of a file, as far as one step goes. Never of two versions at once. */
export async function loadParsedSource(
  client: Reader,
  path: string,
  cancelled: () => boolean,
  maxBytes = PARSED_READ_STEP_BYTES,
  from?: ParsedContinuation,
): Promise<ParsedResult | undefined> {
  const read = client.getParsedDocumentChunk;
  if (!read) return { status: "unsupported" };
  if (!from) {
    const { status } = await read(path, { capabilityOnly: true });
    if (cancelled()) return undefined;
    if (status !== "supported") return { status: status === "ready" ? "failed" : status };
  }
  const deadline = Date.now() + MOST_MS;
  const start = from?.offset ?? 0;
  let [offset, partial] = [start, false];
  let pinned = from && { sourceVersion: from.sourceVersion, artifactVersion: from.artifactVersion };
  const contents: string[] = [];
  for (;;) {
    if (cancelled()) return undefined;
    const chunk = await read(path, { offset, ...pinned });
    if (cancelled()) return undefined;
    if (chunk.status !== "ready") return chunk;
    const { sourceVersion, artifactVersion, bodyBytes, pageCount, nextOffset, eof } = chunk;
    const isOther = pinned && (pinned.sourceVersion !== sourceVersion || pinned.artifactVersion !== artifactVersion);
    if (chunk.offset !== offset || isOther) return { status: "changed" };
    contents.push(chunk.content);
    partial ||= chunk.partial;
    if (eof || nextOffset - start >= maxBytes || Date.now() >= deadline) {
      return {
        status: "ready",
        text: contents.join(""),
        partial,
        pageCount,
        sourceVersion,
        limited: !eof,
        ...(!eof && { next: { offset: nextOffset, bodyBytes, sourceVersion, artifactVersion } }),
      };
    }
    if (nextOffset <= offset) throw new Error("Parsed document read made no progress");
    pinned = { sourceVersion, artifactVersion };
    offset = nextOffset;
  }
}

export type ParsedPage = { page: number | undefined; text: string };

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/s;
const PAGE_MARK = /^<!--\s*page:(\d+)\s*-->[ \t]*$/;

/** Cuts the text at the marks that name the pages of the original. A mark inside a block of code is part of the code. */
export function parsedPages(markdown: string, pageCount?: number): ParsedPage[] {
  const pages: ParsedPage[] = [];
  let [page, start, at] = [undefined as number | undefined, 0, 0];
  let fence: string | undefined;
  const end = (to: number) => {
    const text = markdown.slice(start, to);
    if (text.trim()) pages.push({ page, text });
  };
  while (at < markdown.length) {
    const lineEnd = markdown.indexOf("\n", at);
    const next = lineEnd < 0 ? markdown.length : lineEnd + 1;
    const line = markdown.slice(at, next).replace(/\r?\n$/, "");
    const [, run, rest = ""] = FENCE.exec(line) ?? [];
    const mark = fence === undefined ? PAGE_MARK.exec(line) : null;
    if (run && fence === undefined) fence = run;
    else if (run && fence && run[0] === fence[0] && run.length >= fence.length && !rest.trim()) fence = undefined;
    if (mark) {
      end(at);
      const named = Number(mark[1]);
      page = pageCount !== undefined && named >= 1 && named <= pageCount ? named : undefined;
      start = next;
    }
    at = next;
  }
  end(markdown.length);
  return pages;
}
