import { COMMENT_CLOSE, CREATION_CLOSE, CREATION_OPEN, CREATION_RESULT_OPEN } from "#shared/chat-wire.ts";
import { type Range, fencedCodeRanges } from "#src/utils/chat-text/code-ranges.ts";
import {
  type CreationActionResult,
  type CreationRecommendationEnvelope,
  parseActionResultPayload,
  parsePayload,
} from "./payload.ts";

/**
 * An agent recommends to create something in comments of its reply, with a text between them for readers that know
 * no cards. Here both are taken out of what people read. An example within code stays.
 */
type Envelope = Range & { payload: string; fallback: string };

/** What Markdown shows as it stands: fenced blocks and inline code whose marks have their partner. */
export function codeSpans(text: string): Range[] {
  // A line's end behind the closing fence belongs to no code.
  const fenced = fencedCodeRanges(text).map(({ start, end }) => ({
    start,
    end: text[end - 1] === "\n" ? end - 1 : end,
  }));
  const runs = [...text.matchAll(/`+/g)].filter(({ index }) => !isWithin(fenced, index));
  const later = Map.groupBy(runs, ([run]) => run.length);
  const spans: Range[] = [];
  let from = 0;
  for (const { 0: run, index } of runs) {
    const same = later.get(run.length)!;
    same.shift();
    const partner = index >= from ? same[0] : undefined;
    if (!partner) continue;
    from = partner.index + run.length;
    spans.push({ start: index, end: from });
  }
  return [...fenced, ...spans];
}

const isWithin = (ranges: Range[], offset: number): boolean =>
  ranges.some(({ start, end }) => offset >= start && offset < end);

export function firstEnvelopeOutsideCode(text: string): Envelope | undefined {
  let start = text.indexOf(CREATION_OPEN);
  if (start < 0) return undefined;
  const code = codeSpans(text);
  for (; start >= 0; start = text.indexOf(CREATION_OPEN, start + 1)) {
    const payloadStart = start + CREATION_OPEN.length;
    const payloadEnd = text.indexOf(COMMENT_CLOSE, payloadStart);
    const close = payloadEnd < 0 ? -1 : text.indexOf(CREATION_CLOSE, payloadEnd);
    if (close < 0) return undefined;
    if (isWithin(code, start) || isWithin(code, close)) continue;
    return {
      start,
      end: close + CREATION_CLOSE.length,
      payload: text.slice(payloadStart, payloadEnd),
      fallback: text.slice(payloadEnd + COMMENT_CLOSE.length, close),
    };
  }
  return undefined;
}

/** The text to show, and the recommendation that a card shows. One that can't be read leaves its text. */
export function parseCreationRecommendationEnvelope(
  text: string,
  { allowExpired = false } = {},
): { body: string; recommendation?: CreationRecommendationEnvelope } {
  const envelope = firstEnvelopeOutsideCode(text);
  if (!envelope) return { body: text };
  const recommendation = parsePayload(envelope.payload, allowExpired);
  const parts = [
    text.slice(0, envelope.start).trimEnd(),
    recommendation ? "" : envelope.fallback.trim(),
    text.slice(envelope.end).trimStart(),
  ];
  return { body: parts.filter(Boolean).join("\n\n"), ...(recommendation && { recommendation }) };
}

/** Cuts a streaming text where an envelope begins whose end is still on its way. */
export function hidePartialCreationRecommendationEnvelope(text: string): string {
  let start = text.indexOf(CREATION_OPEN);
  if (start < 0) return text;
  const code = codeSpans(text);
  while (start >= 0 && isWithin(code, start)) start = text.indexOf(CREATION_OPEN, start + 1);
  return start < 0 ? text : text.slice(0, start).trimEnd();
}

/** The same for what an agent says of an answer. One that is whole but can't be read stays. */
export function hidePartialCreationRecommendationActionResult(text: string): string {
  const start = text.lastIndexOf(CREATION_RESULT_OPEN);
  if (start < 0 || text.includes(COMMENT_CLOSE, start) || isWithin(codeSpans(text), start)) return text;
  return text.slice(0, start).trimEnd();
}

const isSameResult = (one: CreationActionResult, other: CreationActionResult): boolean =>
  one.proposalId === other.proposalId &&
  one.action === other.action &&
  one.status === other.status &&
  one.reasonCode === other.reasonCode;

/** Takes out what the agent says of an answer to its recommendation. Results that disagree count as none. */
export function parseCreationRecommendationActionResult(text: string): {
  body: string;
  result?: CreationActionResult;
  hasConflictingResult?: true;
} {
  const kept: string[] = [];
  let from = 0;
  let result: CreationActionResult | undefined;
  let conflict = false;
  for (let at = text.indexOf(CREATION_RESULT_OPEN); at >= 0; at = text.indexOf(CREATION_RESULT_OPEN, at + 1)) {
    const payloadStart = at + CREATION_RESULT_OPEN.length;
    const end = text.indexOf(COMMENT_CLOSE, payloadStart);
    if (end < 0) break;
    const read = parseActionResultPayload(text.slice(payloadStart, end));
    if (!read) continue;
    kept.push(text.slice(from, at));
    from = end + COMMENT_CLOSE.length;
    conflict ||= result !== undefined && !isSameResult(result, read);
    result ??= read;
  }
  const body = (kept.join("") + text.slice(from)).trimEnd();
  if (conflict) return { body, hasConflictingResult: true };
  return { body, ...(result && { result }) };
}
