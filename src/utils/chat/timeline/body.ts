import { highest, mapChanged, withChanges } from "./changes.ts";
import { rowsOf } from "./host-rows.ts";
import type { TurnItem } from "./batches.ts";
import type { AppActivity, BodyAuthority, Message, MessagePatch, TextActivity } from "./records.ts";
import { isRunning } from "./status-rank.ts";

/** Which of two bodies of one reply is newer. Bodies mixed from old segments can't be ordered. */
export function compareBodyAuthority(
  incoming: BodyAuthority,
  current: BodyAuthority,
): "incoming" | "current" | "unknown" {
  if (incoming.source === "legacy" || current.source === "legacy") return "unknown";
  const live = incoming.source === "live" || current.source === "live";
  const winsTie = !live && (incoming.source === "owner" || current.source === "text");
  const newer = (a: number, b: number) => (a > b || (a === b && winsTie) ? "incoming" : "current");
  if (!live && incoming.updatedSeq !== undefined && current.updatedSeq !== undefined) {
    return newer(incoming.updatedSeq, current.updatedSeq);
  }
  if (incoming.lastFanoutSeq !== undefined && current.lastFanoutSeq !== undefined) {
    return newer(incoming.lastFanoutSeq, current.lastFanoutSeq);
  }
  return incoming.source === "text" && current.source === "text" ? "incoming" : "unknown";
}

export function sameBodyAuthority(a: BodyAuthority | undefined, b: BodyAuthority): boolean {
  return a?.source === b.source && a.updatedSeq === b.updatedSeq && a.lastFanoutSeq === b.lastFanoutSeq;
}

/** The authority of a body that doesn't name its own. */
function authorityOf(message: Message): BodyAuthority {
  const source = message.updatedSeq === undefined ? "live" : "owner";
  return message.historyBodyAuthority ?? withReach(source, message.updatedSeq, message.lastFanoutSeq);
}

function withReach(source: BodyAuthority["source"], updatedSeq?: number, lastFanoutSeq?: number): BodyAuthority {
  return {
    source,
    ...(updatedSeq !== undefined && { updatedSeq }),
    ...(lastFanoutSeq !== undefined && { lastFanoutSeq }),
  };
}

type Body = Pick<MessagePatch, "content" | "streamingContent" | "streamingFanoutSeq" | "historyBodyAuthority">;

/** The body to show when another copy of a message comes in. */
export function acceptedBody(stored: Message, incoming: Message, keepLive = false): Body {
  if (stored.role !== "agent" || incoming.role !== "agent") return { content: incoming.content };
  const authority = incoming.historyBodyAuthority ?? withReach("owner", incoming.updatedSeq, incoming.lastFanoutSeq);
  if (keepLive || keepsStoredBody(stored, incoming, authority)) {
    const { content, streamingContent, streamingFanoutSeq, historyBodyAuthority } = stored;
    return { content, streamingContent, streamingFanoutSeq, historyBodyAuthority };
  }
  return {
    content: incoming.content,
    streamingContent: incoming.streamingContent,
    streamingFanoutSeq: incoming.streamingFanoutSeq,
    historyBodyAuthority: incoming.content === "" ? undefined : authority,
  };
}

function keepsStoredBody(stored: Message, incoming: Message, authority: BodyAuthority): boolean {
  // A row of facts without text never erases a body whose text the turn's items carry.
  if (incoming.content === "") return rowsOf(stored).some((row) => isTextOfTurn(row, stored.turnId));
  if (stored.content === "" || isFailed(stored) || isFailed(incoming)) return false;
  const order = compareBodyAuthority(authority, authorityOf(stored));
  return order === "current" || (order === "unknown" && authority.source !== "owner");
}

export const isFailed = (host: Message) => (host.historyStatus ?? host.agentStatus) === "error";

function isTextOfTurn(row: AppActivity, turnId: string | undefined): row is TextActivity {
  return row.kind === "text" && (row.turnId === undefined || row.turnId === turnId);
}

export function isShown(row: AppActivity): boolean {
  return row.visible !== false && !("status" in row && row.status === "superseded");
}

/** All that the agent says in the message. */
export function bodyText(message: Message): string {
  const texts = (message.activities ?? []).flatMap((row) =>
    row.kind === "text" && isShown(row) ? [row.text || (row.canonicalOmitted ? message.content : "")] : [],
  );
  return texts.some((text) => text.trim()) ? texts.join("\n\n") : message.content || message.streamingContent || "";
}

/** What the reply has come to: its own body, or else the last text that it shows. */
export function textSoFar(host: Message): string {
  const body = host.streamingContent ?? host.content;
  if (body !== "") return body;
  const last = host.activities?.findLast((row) => row.kind === "text" && isShown(row));
  return last?.kind === "text" ? last.text : "";
}

type TextProjection = {
  /** Absent when a shown row left its text out. */
  content?: string;
  hasHidden: boolean;
  authority: BodyAuthority;
};

/** The body that the host's text rows make up. */
export function textBodyFromItems(host: Message): TextProjection | undefined {
  if (host.role !== "agent" || host.turnId === undefined) return undefined;
  const texts = rowsOf(host).filter((row) => isTextOfTurn(row, host.turnId));
  if (texts.length === 0) return undefined;
  const shown = texts.filter(isShown);
  const filled = shown.filter((row) => row.text !== "");
  const omits = shown.some((row) => row.canonicalOmitted);
  return {
    ...(!omits && { content: filled.map((row) => row.text).join("") }),
    hasHidden: shown.length < texts.length,
    authority: jointAuthority((filled.length > 0 ? filled : shown).map((row) => row.textBodyAuthority)),
  };
}

function jointAuthority(parts: (BodyAuthority | undefined)[]): BodyAuthority {
  const known = parts.filter((part): part is BodyAuthority => part !== undefined && part.source !== "legacy");
  if (known.length === 0 || known.length < parts.length) return { source: "legacy" };
  const reach = highestOfAll(known.map((part) => part.lastFanoutSeq));
  if (known.some((part) => part.source === "live")) return withReach("live", undefined, reach);
  return withReach("text", highestOfAll(known.map((part) => part.updatedSeq)), reach);
}

/** Undefined as soon as one of them is. */
function highestOfAll(numbers: (number | undefined)[]): number | undefined {
  return numbers.includes(undefined) ? undefined : numbers.reduce(highest, undefined);
}

/** Gives the hosts that a page touched the body that their text rows make up, where that is the newer one. */
export function restoreTextBodies(
  messages: Message[],
  page: readonly Message[],
  items: readonly TurnItem[],
): Message[] {
  const touched = new Set([
    ...page.filter(({ role }) => role === "agent").map(({ turnId }) => turnId),
    ...items.filter(({ activity }) => activity.kind === "text").map(({ turnId }) => turnId),
  ]);
  touched.delete(undefined);
  if (touched.size === 0) return messages;
  return mapChanged(messages, (host) => (touched.has(host.turnId) ? withProjectedBody(host) : host));
}

export function withProjectedBody(host: Message): Message {
  if (host.role !== "agent" || host.visible === false || isFailed(host) || host.errorRecovery) return host;
  // While a reply streams its text stands in the rows alone; a body made of half of it would be shown beside them.
  if (isRunning(host)) return host;
  const projected = textBodyFromItems(host);
  if (!projected) return host;
  const { content, hasHidden, authority } = projected;
  // Hidden text never stays in a body, however new that is. A body without any is judged like every other.
  const isHidden = (row: AppActivity) => row.kind === "text" && !isShown(row) && row.text !== "";
  const showsHidden =
    hasHidden && rowsOf(host).some((row) => isHidden(row) && host.content.includes((row as TextActivity).text));
  if (!showsHidden) {
    if (content === undefined || host.activitiesTruncated) return host;
    if (host.content !== "" && compareBodyAuthority(authority, authorityOf(host)) !== "incoming") return host;
  }
  const same =
    (content ?? "") === host.content &&
    sameBodyAuthority(host.historyBodyAuthority, authority) &&
    host.streamingContent === undefined;
  if (same) return host;
  return withChanges(host, { content: content ?? "", historyBodyAuthority: authority, streamingContent: undefined });
}
