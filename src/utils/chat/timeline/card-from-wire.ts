import { itemId } from "#shared/chat-protocol.ts";
import {
  anything,
  constant,
  count,
  list,
  listOrNull,
  mapped,
  matching,
  oneOf,
  optional,
  or,
  plainRecord,
  type Reader,
  readJson,
  record,
  text,
} from "#shared/readers.ts";
import { mediaEntry } from "./media-entry.ts";
import type { BrowserTakeover, CardAction, ChatAttachment } from "./records.ts";

const MAX_CARD_ITEMS = 24;
/** Files that the user was promised. Their list folds by itself. */
const MAX_PRODUCED_FILES = 500;
const MAX_CALL_ID_BYTES = 512;
const MAX_TAKEOVER_CHARS = 65_536;

const filled = (cap = 4096) => mapped(text(cap), (value) => value || undefined);
const onlyTrue = mapped(anything, (value) => value === true || undefined);

export const actionFromWire: Reader<CardAction> = record({
  id: filled(),
  style: optional(oneOf("primary", "secondary", "danger")),
  disabled: optional(onlyTrue),
});

const card = record({
  id: filled(),
  category: optional(oneOf("interactive", "content")),
  kind: filled(),
  v: or((value) => (typeof value === "number" ? value : undefined), 1),
  state: oneOf(
    "active",
    "resolved",
    "accepted",
    "rejected",
    "dismissed",
    "cancelled",
    "expired",
    "superseded",
    "failed",
  ),
  payload: plainRecord,
  dedupKey: optional(text(), "dedup_key"),
  fallbackText: optional(text(Infinity), "fallback_text"),
  declared: optional(
    mapped(anything, (value) => value ?? undefined),
    "actions",
  ),
});

/** A structured card. Kinds that this client doesn't know are kept as they came. */
export const chatAttachmentFromWire: Reader<ChatAttachment> = mapped(card, ({ declared, ...read }) => {
  if (declared === undefined) return read;
  const actions = list(actionFromWire)(declared) ?? [];
  const malformed = !Array.isArray(declared) || actions.length < declared.length;
  return { ...read, ...(actions.length > 0 && { actions }), ...(malformed && { actionsMalformed: true }) };
});

const mediaPayload = mapped(
  record({
    source: oneOf("produced", "search", "library", "camera", "tool"),
    items: listOrNull(mediaEntry),
    truncated: optional(onlyTrue),
    call_id: optional(
      mapped(filled(MAX_CALL_ID_BYTES), (id) => (byteLength(id) <= MAX_CALL_ID_BYTES ? id : undefined)),
    ),
  }),
  ({ call_id, ...read }) => {
    const isProduced = read.source === "produced";
    const most = isProduced ? MAX_PRODUCED_FILES : MAX_CARD_ITEMS;
    return {
      ...read,
      items: read.items.slice(0, most),
      ...(read.items.length > most && { truncated: true }),
      // Files that the turn delivered belong to the whole reply, not to one call.
      ...(call_id !== undefined && !isProduced && { call_id }),
    };
  },
);

const byteLength = (value: string) => new TextEncoder().encode(value).length;
const resultText = (cap: number) => matching(/^(?=.*\S)\P{Cc}+$/u, cap);

const publishedApp = record({
  type: constant("app"),
  status: constant("published"),
  state: constant("running"),
  name: matching(/^[a-z][a-z0-9-]{2,31}$/),
  display_name: resultText(256),
  app_instance_id: resultText(128),
  current_version_id: resultText(128),
  revision: mapped(count, (value) => value || undefined),
});

const summaryPayload = record({
  title: or(text(), ""),
  lines: listOrNull(text()),
  refs: listOrNull(record({ kind: filled(), ref_id: filled(), name: text() })),
  truncated: optional(onlyTrue),
  results: optional((value) => list(publishedApp)(Array.isArray(value) ? value.slice(0, MAX_CARD_ITEMS) : value)),
});

const payloads: ReadonlyMap<string, Reader<Record<string, unknown>>> = new Map<string, Reader<Record<string, unknown>>>(
  [
    ["content.media", mediaPayload],
    ["content.summary", summaryPayload],
  ],
);

/** The same for live, replayed and stored cards. A known payload that doesn't hold leaves an empty one. */
export const attachmentFromWire: Reader<ChatAttachment> = mapped(chatAttachmentFromWire, (read) => {
  const payload = read.v === 1 ? payloads.get(read.kind) : undefined;
  return payload ? { ...read, payload: payload(read.payload) ?? {} } : read;
});

export const attachmentsFromWireList: Reader<ChatAttachment[]> = list(attachmentFromWire);

const takeoverResult = record({
  success: constant(true),
  ui_hint: record({
    type: constant("takeover_browser"),
    agent_id: itemId,
    browser_session_id: itemId,
    tab_id: itemId,
  }),
});

/** The offer to take over the agent's browser tab, which a tool hides in its result. */
export function browserTakeoverActionFromToolResult(result: unknown): BrowserTakeover | undefined {
  if (typeof result !== "string" || result.length > MAX_TAKEOVER_CHARS) return undefined;
  return readJson(result, takeoverResult)?.ui_hint;
}
