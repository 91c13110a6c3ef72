import { agentIdFromSessionId, isCronTaskSessionId, isRealSessionId } from "#shared/chat-protocol.ts";
import { t } from "#src/i18n/chat.ts";
import { cutBetweenClusters } from "./clusters.ts";
import type { TurnEnding } from "./session-attention.ts";
import { normalizeConversationSubtitle } from "./subtitle.ts";

/** One chat session in an agent's list. */
export type Conversation = {
  id: string;
  title: string;
  /** Unknown when absent. A title that the user gave is never replaced by a generated one. */
  titleSource?: "rename" | "generated";
  titleRenamePending?: boolean;
  agentId: string;
  /** One plain line. */
  lastMessage: string;
  updatedAt: number;
  isRead?: boolean;
  /** How its last turn ended; unknown when absent. It counts until somebody has read it. */
  ending?: TurnEnding | "answered";
  isPinned?: boolean;
  supportsPinning?: boolean;
  imChannel?: IMChannel;
  /** Made from a turn's event before the device's list has the session. */
  isLocalPlaceholder?: boolean;
};
export type IMChannel = { kind: string; id: number };

/** A session as the device lists it. */
export type ChatSessionView = {
  id: string;
  title?: string | undefined;
  title_source?: string | undefined;
  last_message?: string | undefined;
  updated_at?: number | undefined;
  created_at?: number | undefined;
  is_read?: boolean | undefined;
  is_pinned?: boolean | undefined;
};

const TITLE_SOURCES: Record<string, Conversation["titleSource"]> = {
  rename: "rename",
  "conversation.title": "generated",
};

export function chatSessionViewToConversation(
  view: ChatSessionView,
  agentId: string,
  now = Date.now(),
  lastMessage = normalizeConversationSubtitle(view.last_message ?? "", "heuristic"),
): Conversation {
  const titleSource = TITLE_SOURCES[view.title_source ?? ""];
  const imChannel = parseSessionIMChannel(view.id);
  return {
    id: view.id,
    title: view.title || t("chat:newSession"),
    ...(titleSource && { titleSource }),
    agentId,
    lastMessage,
    updatedAt: view.updated_at || view.created_at || now,
    isRead: view.is_read ?? true,
    isPinned: view.is_pinned === true,
    supportsPinning: typeof view.is_pinned === "boolean",
    ...(imChannel && { imChannel }),
  };
}

/** The chat app whose messages a session carries stands in the last part of its id. */
export function parseSessionIMChannel(sessionId: string): IMChannel | undefined {
  const [, kind, number] = /(?:^|:)channel-([^:]+)-([^:-]+)$/.exec(sessionId) ?? [];
  const id = Number(number);
  return kind && Number.isInteger(id) && id > 0 ? { kind, id } : undefined;
}

/** Asked before anything is bound to a session or sent into it. */
export function sessionBelongsToAgent(
  sessionId: string | null | undefined,
  agentId: string | null | undefined,
  agentSessions?: readonly Pick<Conversation, "id" | "agentId">[],
): boolean {
  if (!agentId || !isRealSessionId(sessionId)) return false;
  if (!isCronTaskSessionId(sessionId)) return agentIdFromSessionId(sessionId) === agentId;
  return agentSessions?.some((session) => session.id === sessionId && session.agentId === agentId) ?? false;
}

const TITLE_MAX_CODE_POINTS = 100;

/** A title as the device accepts it, cut between characters. An empty one is no title. */
export function clampSessionTitle(title: string): string {
  return cutBetweenClusters(title.trim(), TITLE_MAX_CODE_POINTS, (cluster) => Array.from(cluster).length).trimEnd();
}
