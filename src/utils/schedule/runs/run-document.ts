import { cut } from "#shared/cut.ts";
import { trimEnd } from "#shared/trim-end.ts";

/**
 * The document that each run of a task leaves on the device: a header, the agent's reply, and what the runtime says of
 * errors. The agent may end its reply with a line about how it went.
 */
const HEADER_CHARS = 2000;
const TITLE = /^#\s*Cron Job:(.*)$/;
const RESPONSE = /^##? Response/;
const HEADING = /^##? /;
/** Anything behind the words makes it a heading of the agent's own. */
const APPENDED = /^##\s*(?:Delivery )?Error\s*$/;
const FENCE = /^\s*```/;
const TRAILER = /^(?:\*\*)?Status:(?:\*\*)?\s*(ok|failed)\b(?:\s*[:：]\s*(.*))?[.。]?\s*(?:\*\*)?$/is;
const RUN_TIME_HEADER_LINE = /^\*\*Run Time:\*\*/;
const EXPLICIT_SUCCESS_STATUS = /^completed\b/i;

export type Trailer = { status: "ok" | "failed"; reason: string };

type RunDocument = {
  lines: readonly string[];
  /** The first line of the reply; -1 without one. */
  response: number;
  /** Where the runtime's own sections begin. */
  appended: number;
  trailer: Trailer | null;
  /** The value of the header's status. */
  status: string;
  statusLine: number;
  /** The task's name, with the runtime's mark behind it when it has failed. */
  title: string;
};

const readTrailer = (line: string | undefined): Trailer | null => {
  const [, word, reason = ""] = TRAILER.exec(line?.trim() ?? "") ?? [];
  if (!word) return null;
  return word.toLowerCase() === "ok" ? { status: "ok", reason: "" } : { status: "failed", reason: cleaned(reason) };
};
const cleaned = (reason: string) => trimEnd(reason, "*").trim();

function lastFilled(lines: readonly string[], from: number, to: number): number {
  for (let at = to - 1; at >= from; at--) if (lines[at]!.trim()) return at;
  return -1;
}

/** What the runtime has added stands at the end, and never in a code block of the reply. */
function appendedFrom(lines: readonly string[], response: number): number {
  // A reply that ends the document with its own last line has nothing behind it.
  if (response >= 0 && readTrailer(lines[lastFilled(lines, response, lines.length)])) return lines.length;
  let open = -1;
  let first = -1;
  for (let at = Math.max(response, 0); at < lines.length; at++) {
    const line = lines[at]!;
    if (FENCE.test(line)) open = open < 0 ? at : -1;
    else if (open < 0 && first < 0 && APPENDED.test(line)) first = at;
  }
  return first < 0 ? lines.length : first;
}

function read(content: string): RunDocument {
  const lines = content.split("\n");
  let header = lines.findIndex((line) => line.startsWith("## "));
  if (header < 0) header = lines.length;
  let chars = 0;
  let [status, statusLine, title] = ["", -1, ""];
  for (let at = 0; at < header && chars < HEADER_CHARS; at++) {
    const line = lines[at]!;
    chars += line.length + 1;
    title ||= TITLE.exec(line)?.[1]?.trim() ?? "";
    const named = /\*\*Status:\*\*(.*)/.exec(line)?.[1];
    if (named === undefined || statusLine >= 0) continue;
    [status, statusLine] = [named.trim(), at];
  }
  const response = lines.findIndex((line) => RESPONSE.test(line));
  const appended = appendedFrom(lines, response);
  return {
    lines,
    response,
    appended,
    trailer: response < 0 ? null : trailerOf(lines, response, appended),
    status,
    statusLine,
    title,
  };
}

/** The last line of the reply counts; a reply with headings of its own may also end its first part with it. */
function trailerOf(lines: readonly string[], response: number, appended: number): Trailer | null {
  const whole = readTrailer(lines[lastFilled(lines, response + 1, appended)]);
  if (whole) return whole;
  const next = lines.findIndex((line, at) => at > response && HEADING.test(line));
  return next < 0 || next >= appended ? null : readTrailer(lines[lastFilled(lines, response + 1, next)]);
}

let latest: { content: string; document: RunDocument } | undefined;
/** One run is asked about several times in a row, and its document may have megabytes. */
function documentOf(content: string): RunDocument {
  if (latest?.content !== content) latest = { content, document: read(content) };
  return latest.document;
}

export const parseCronRunStatusTrailer = (content: string): Trailer | null => documentOf(content).trailer;

function errorBlock({ lines, appended }: RunDocument, isDelivery: boolean): string | undefined {
  const heading = lines.findIndex(
    (line, at) => at >= appended && APPENDED.test(line) && line.includes("Delivery") === isDelivery,
  );
  if (heading < 0) return undefined;
  let start = heading + 1;
  while (start < lines.length && !lines[start]!.trim()) start++;
  const isFenced = FENCE.test(lines[start] ?? "");
  if (isFenced) start++;
  const end = lines.findIndex((line, at) => at >= start && (FENCE.test(line) || (!isFenced && APPENDED.test(line))));
  return (
    lines
      .slice(start, end < 0 ? lines.length : end)
      .join("\n")
      .trim() || undefined
  );
}

type Status = "success" | "failed" | "delivery_failed" | "silent";
type Verdict = "success" | "failed" | "delivery_failed" | "skipped" | "executed";

/** `name` is the task's, which may end like the runtime's mark. */
export function parseCronRunStatus(content: string, name = ""): { status: Status; error: string | undefined } {
  const document = documentOf(content);
  const { lines, appended, status, statusLine, title } = document;
  if (title.endsWith("(FAILED)") && title !== name.trim())
    return { status: "failed", error: errorBlock(document, false) };
  if (status.startsWith("silent")) return { status: "silent", error: undefined };
  if (status.startsWith("script failed") || status.startsWith("BLOCKED")) {
    const error = lines.find((line, at) => at > statusLine && line.trim())?.trim();
    return { status: "failed", error };
  }
  const added = lines.slice(appended).filter((line) => APPENDED.test(line));
  const isDelivery = (line: string) => line.includes("Delivery");
  if (added.some((line) => !isDelivery(line))) return { status: "failed", error: errorBlock(document, false) };
  if (added.some(isDelivery)) return { status: "delivery_failed", error: errorBlock(document, true) };
  return { status: "success", error: undefined };
}

/** What came of a run. "executed": it has ended, and nobody says whether it has reached its aim. */
export function cronRunVerdict(content: string, name?: string): { verdict: Verdict; error: string | undefined } {
  const { status, error } = parseCronRunStatus(content, name);
  const { trailer, status: named } = documentOf(content);
  if (status === "failed" || status === "delivery_failed")
    return { verdict: status, error: trailer?.status === "failed" ? trailer.reason : error };
  if (status === "silent") return { verdict: "skipped", error: undefined };
  if (trailer?.status === "failed") return { verdict: "failed", error: trailer.reason };
  const isSaid = trailer?.status === "ok" || EXPLICIT_SUCCESS_STATUS.test(named);
  return { verdict: isSaid ? "success" : "executed", error: undefined };
}

export const RESULT_BODY_MAX_CHARS = 100_000;
const EMPTY: readonly string[] = ["", "(empty)", "[SILENT]"];

const shortened = (text: string, most: number) => (text.length > most ? `${cut(text, most)}...` : text);

function withoutTrailer(lines: readonly string[]): string {
  const last = lastFilled(lines, 0, lines.length);
  return lines
    .slice(0, readTrailer(lines[last]) ? last : last + 1)
    .join("\n")
    .trim();
}

/** What the agent has answered; empty when it was nothing, null when the document has no reply. */
export function taskRunResultBody(content: string): string | null {
  const { lines, response, appended } = documentOf(content);
  if (response < 0) return null;
  const text = withoutTrailer(lines.slice(response + 1, appended));
  return EMPTY.includes(text) ? "" : shortened(text, RESULT_BODY_MAX_CHARS);
}

export function extractCronResponseSnippet(content: string, maxChars = 600): string {
  const { lines, response } = documentOf(content);
  const shown = response < 0 ? lines.filter((line) => !RUN_TIME_HEADER_LINE.test(line)) : lines.slice(response + 1);
  return shortened(withoutTrailer(shown) || "(empty)", maxChars);
}
