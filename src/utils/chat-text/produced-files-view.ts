import type { MediaEntry } from "../chat/timeline/media-entry.ts";
import type { ChatAttachment } from "../chat/timeline/records.ts";

/** What a reply's attachments show: its cards, and the files that the agent made. */
type CardBase = { id: string; v: number; dedupKey?: string; fallbackText?: string };
export type ContentMediaCard = CardBase & {
  kind: "content.media";
  source: string;
  truncated: boolean;
  items: MediaEntry[];
  callId?: string;
};
export type SummaryRef = { kind: string; ref_id: string; name: string };
/** An app that the agent has made and that runs on the device. */
export type PublishedApp = {
  name: string;
  display_name: string;
  app_instance_id: string;
  current_version_id: string;
  revision: number;
};
export type ContentSummaryCard = CardBase & {
  kind: "content.summary";
  title: string;
  lines: string[];
  refs: SummaryRef[];
  truncated?: true;
  results?: PublishedApp[];
};

/** A file that an agent made in a turn. Its path is its identity. */
export type ProducedFile = { path: string; name: string; size: number; mtime: number };

/** When a file was made, in milliseconds. Some devices count in seconds, as they do for all their files. */
export const madeAt = (mtime: number): number => (mtime < 1e11 ? mtime * 1000 : mtime);

const SUPPORTED_VERSION = 1;
const isContentKind = (kind: string): boolean => kind.startsWith("content.");

/** Each content card once, where it first arrived and as it came last. */
export function dedupedAttachments(attachments: ChatAttachment[] = []): ChatAttachment[] {
  const sequence = new Map<string | ChatAttachment, ChatAttachment>();
  for (const attachment of attachments) {
    const { kind, dedupKey, id } = attachment;
    sequence.set(isContentKind(kind) ? `${kind}\0${dedupKey || `id:${id}`}` : attachment, attachment);
  }
  return [...sequence.values()];
}

export function cardOf({
  id,
  v,
  kind,
  payload,
  dedupKey,
  fallbackText,
}: ChatAttachment): ContentMediaCard | ContentSummaryCard | undefined {
  if (v !== SUPPORTED_VERSION) return undefined;
  const base = { id, v, ...(dedupKey && { dedupKey }), ...(fallbackText && { fallbackText }) };
  const { source, items, call_id: callId, title, lines, refs, results } = payload;
  const truncated = payload["truncated"] === true;
  if (kind === "content.media" && typeof source === "string" && Array.isArray(items)) {
    const placed = typeof callId === "string" && callId ? { callId } : {};
    return { ...base, kind, source, truncated, items: items as MediaEntry[], ...placed };
  }
  if (kind === "content.summary" && Array.isArray(lines) && Array.isArray(refs)) {
    return {
      ...base,
      kind,
      title: typeof title === "string" ? title : "",
      lines: lines as string[],
      refs: refs as SummaryRef[],
      ...(truncated && { truncated }),
      ...(Array.isArray(results) && { results: results as PublishedApp[] }),
    };
  }
  return undefined;
}

/** The content cards of a reply, in their order. */
export const contentCardsView = (attachments?: ChatAttachment[]): (ContentMediaCard | ContentSummaryCard)[] =>
  dedupedAttachments(attachments).flatMap((attachment) => cardOf(attachment) ?? []);

export const contentMediaCardsView = (attachments?: ChatAttachment[], source?: string): ContentMediaCard[] =>
  contentCardsView(attachments).flatMap((card) =>
    card.kind === "content.media" && (source === undefined || card.source === source) ? card : [],
  );

/** What the agent only needed on its way isn't shown. */
export const visibleContentMediaItems = ({ items }: ContentMediaCard): MediaEntry[] =>
  items.filter(({ role }) => role !== "working");
export const hasVisibleContentMedia = (card: ContentMediaCard): boolean => visibleContentMediaItems(card).length > 0;

export function producedFilesView(attachments?: ChatAttachment[]): ProducedFile[] {
  const files = new Map<string, ProducedFile>();
  for (const { path, name, size, mtime } of contentMediaCardsView(attachments, "produced").flatMap(
    visibleContentMediaItems,
  )) {
    if (!files.has(path)) files.set(path, { path, name, size, mtime });
  }
  return [...files.values()];
}

/** Which media cards stand under the tool row that made them: those whose call exactly one row shows. */
export function contentMediaPlacementView(
  attachments: ChatAttachment[] | undefined,
  toolCallIds: string[],
): { byCallId: Map<string, ContentMediaCard[]>; placedIds: Set<string> } {
  const rows = Map.groupBy(toolCallIds, (callId) => callId);
  const placed = contentMediaCardsView(attachments).filter(
    ({ source, callId }) => source !== "produced" && callId && rows.get(callId)?.length === 1,
  );
  return {
    byCallId: Map.groupBy(placed, ({ callId }) => callId!),
    placedIds: new Set(placed.map(({ id }) => id)),
  };
}
