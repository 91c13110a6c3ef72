import { oneOf, optional, record, text } from "#shared/readers.ts";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import type { Message, QuotedRef } from "../timeline/records.ts";

export const MAX_QUOTES = 10;
const MAX_QUOTE_CHARS = 500;
const MAX_MEETING_TITLE_CHARS = 160;
const MAX_MEETING_DURATION_CHARS = 16;

/** A quote as it travels in "chat.send". */
export type WireQuote = {
  source_message_id?: string;
  turn_id?: string;
  role: "user" | "assistant";
  text: string;
  meeting_id?: string;
  meeting_title?: string;
  meeting_duration?: string;
};

/** Trimmed and cut without splitting a character in two; undefined when nothing is left. */
function boundedText(value: unknown, max: number): string | undefined {
  if (typeof value !== "string") return undefined;
  const trimmed = value.trim();
  // A character takes at most two units, so no more than that needs to be looked at.
  return (
    (trimmed.length > max
      ? Array.from(trimmed.slice(0, max * 2))
          .slice(0, max)
          .join("")
      : trimmed) || undefined
  );
}

type Meeting = Pick<QuotedRef, "meetingId" | "meetingTitle" | "meetingDuration">;

/** Title and duration mean something only beside the recording's id. */
function meetingOf(id: unknown, title: unknown, duration: unknown): Meeting {
  const meetingId = normalizeMeetingId(id);
  if (!meetingId) return {};
  const meetingTitle = boundedText(title, MAX_MEETING_TITLE_CHARS);
  const meetingDuration = boundedText(duration, MAX_MEETING_DURATION_CHARS);
  return { meetingId, ...(meetingTitle && { meetingTitle }), ...(meetingDuration && { meetingDuration }) };
}

/** The id by which two quotes of the same passage are told; a quote without one never counts as a repetition. */
export function quoteStableId(quote: QuotedRef): string | undefined {
  return quote.sourceMessageId || quote.localMsgId || undefined;
}

export function buildQuotedRef(message: Message, bodyText?: string): QuotedRef | undefined {
  if (message.role !== "user" && message.role !== "agent") return undefined;
  const quoted = boundedText(bodyText ?? message.content, MAX_QUOTE_CHARS);
  if (!quoted) return undefined;
  return {
    ...(message.turnId && { turnId: message.turnId }),
    role: message.role === "agent" ? "assistant" : "user",
    text: quoted,
    localMsgId: message.id,
    sourceMessageId: message.id,
  };
}

export function toWireQuoted(quote: QuotedRef | undefined): WireQuote | undefined {
  const quoted = boundedText(quote?.text, MAX_QUOTE_CHARS);
  if (!quote || !quoted) return undefined;
  const id = quoteStableId(quote);
  const { meetingId, meetingTitle, meetingDuration } = meetingOf(
    quote.meetingId,
    quote.meetingTitle,
    quote.meetingDuration,
  );
  return {
    ...(id && { source_message_id: id }),
    ...(quote.turnId && { turn_id: quote.turnId }),
    role: quote.role,
    text: quoted,
    ...(meetingId && { meeting_id: meetingId }),
    ...(meetingTitle && { meeting_title: meetingTitle }),
    ...(meetingDuration && { meeting_duration: meetingDuration }),
  };
}

const wireQuote = record({
  source_message_id: optional(text()),
  turn_id: optional(text()),
  role: oneOf("user", "assistant"),
  text: text(Infinity),
  meeting_id: optional(text()),
  meeting_title: optional(text()),
  meeting_duration: optional(text()),
});

export function fromWireQuoted(value: unknown): QuotedRef | undefined {
  const wire = wireQuote(value);
  const quoted = boundedText(wire?.text, MAX_QUOTE_CHARS);
  if (!wire || !quoted) return undefined;
  return {
    ...(wire.source_message_id && { sourceMessageId: wire.source_message_id }),
    ...(wire.turn_id && { turnId: wire.turn_id }),
    role: wire.role,
    text: quoted,
    ...meetingOf(wire.meeting_id, wire.meeting_title, wire.meeting_duration),
  };
}

/** Drops what can't be quoted and what is quoted already; keeps at most `maxQuotes`. */
export function normalizeQuotedRefs(quotes: readonly QuotedRef[] | undefined, maxQuotes = MAX_QUOTES): QuotedRef[] {
  const kept: QuotedRef[] = [];
  const taken = new Set<string>();
  for (const quote of quotes ?? []) {
    if (kept.length >= maxQuotes) break;
    const quoted = boundedText(quote.text, MAX_QUOTE_CHARS);
    const id = quoteStableId(quote);
    if ((quote.role !== "user" && quote.role !== "assistant") || !quoted || (id && taken.has(id))) continue;
    if (id) taken.add(id);
    const { meetingId, meetingTitle, meetingDuration, ...others } = quote;
    kept.push({ ...others, text: quoted, ...meetingOf(meetingId, meetingTitle, meetingDuration) });
  }
  return kept;
}

const COMPARED = [
  "turnId",
  "role",
  "text",
  "localMsgId",
  "sourceMessageId",
  "meetingId",
  "meetingTitle",
  "meetingDuration",
] as const;

export function quotedRefsEqual(a: readonly QuotedRef[] = [], b: readonly QuotedRef[] = []): boolean {
  return a.length === b.length && a.every((quote, at) => COMPARED.every((field) => quote[field] === b[at]![field]));
}
