import { create } from "zustand";
import type { Conversation } from "./converters/conversation.ts";
import type { Message, MessageAttachment } from "./timeline/records.ts";

/** Why a conversation's history can't be shown. */
export type HistoryLoadFailure = { unavailable?: boolean };

type By<Value> = Readonly<Record<string, Value>>;

export type ChatState = {
  conversationsByAgent: By<readonly Conversation[]>;
  /** Null is a blank new chat. */
  activeConversationId: string | null;
  messagesByConv: By<readonly Message[]>;
  lastConversationIdByAgent: By<string>;
  historyLoadFailureByConv: By<HistoryLoadFailure>;
  /** Deleted in this window; no list brings them back. */
  locallyDeletedSessionIds: readonly string[];
  connectorOverrideRevisionByConv: By<number>;
  connectorAuthorityEpoch: number;
  sessionsFetchedAtByAgent: By<number>;
  sessionsLoadingByAgent: By<true>;
  /** Of the composer that is shown. */
  pendingAttachments: readonly MessageAttachment[];
  loadingHistory: boolean;
  isTyping: boolean;
};

export type ChatActions = {
  setActiveConversation: (id: string | null) => void;
  /** These say whether the device did what was asked. */
  deleteChatSession: (agentId: string, sessionId: string) => Promise<boolean>;
  renameChatSession: (agentId: string, sessionId: string, title: string) => Promise<boolean>;
  setConversationPinned: (agentId: string, sessionId: string, pinned: boolean) => Promise<boolean>;
  markConversationRead: (agentId: string, sessionId: string) => Promise<void>;
  fetchSessions: (agentId: string) => Promise<void>;
  fetchSessionsForAgents: (agentIds: readonly string[]) => Promise<void>;
  stageComposerAttachment: (
    composerKey: string,
    attachment: MessageAttachment,
    onEvicted?: (attachments: readonly MessageAttachment[]) => void,
  ) => "added" | "duplicate" | "limit";
  requestComposerFocus: (composerKey: string) => void;
};

/** The chats of this window. The device's conversations can't be asked for yet. */
export const useChatStore = create<ChatState & ChatActions>((set) => ({
  conversationsByAgent: {},
  activeConversationId: null,
  messagesByConv: {},
  lastConversationIdByAgent: {},
  historyLoadFailureByConv: {},
  locallyDeletedSessionIds: [],
  connectorOverrideRevisionByConv: {},
  connectorAuthorityEpoch: 0,
  sessionsFetchedAtByAgent: {},
  sessionsLoadingByAgent: {},
  pendingAttachments: [],
  loadingHistory: false,
  isTyping: false,
  setActiveConversation: (activeConversationId) => set({ activeConversationId }),
  deleteChatSession: () => Promise.resolve(false),
  renameChatSession: () => Promise.resolve(false),
  setConversationPinned: () => Promise.resolve(false),
  markConversationRead: () => Promise.resolve(),
  fetchSessions: () => Promise.resolve(),
  fetchSessionsForAgents: () => Promise.resolve(),
  stageComposerAttachment: () => "limit",
  requestComposerFocus: () => {},
}));
