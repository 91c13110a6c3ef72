import type { HistoryWatermark } from "#shared/chat-history.ts";
import type { ChatConnectorOverride } from "#src/services/local-server/index.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { Message, MessageAttachment, QuotedRef } from "#src/utils/chat/timeline/records.ts";
import type { TerminalPaint, TurnFeedback } from "./turn-feedback.ts";

/** Why a conversation's history can't be shown. */
export type HistoryLoadFailure = {
  /** The device doesn't have the conversation any more. */
  unavailable?: boolean;
};

/** A chat that another client has deleted while it was shown here. */
export type DeletedChat = {
  /** Whose next chat gets what was written there. */
  next: string;
  /** Its agent was deleted with it. */
  agentId?: string;
};

/** What the device lets one do in a conversation. What is absent isn't supported. */
export type ConversationCapabilities = { multipleQuotes?: boolean; steer?: boolean; steerLifecycle?: boolean };

type By<Value> = Readonly<Record<string, Value>>;

/**
 * The chats of this window. Every write replaces the maps that it changes and keeps the others, so that whoever
 * selects one map hears of its changes only. Conversations are named by their session's id.
 */
export type ChatState = {
  /** What `turnFeedback` says of the turns, in the order of writing. */
  feedbackPhaseByTurn: ReadonlyMap<string, TurnFeedback>;
  terminalPaintByTurn: ReadonlyMap<string, TerminalPaint>;
  conversationsByAgent: By<readonly Conversation[]>;
  /** Null is a blank new chat. */
  activeConversationId: string | null;
  /** Only the timeline's `reduce` changes what an agent said. */
  messagesByConv: By<Message[]>;
  /** By the reply's message id: what it has said so far. Empty after the device took it back. */
  streamingByMsgId: By<string>;
  /** Since when the running turn has been coming back without anything to show. */
  streamRecoveringByConv: By<number>;

  /** The running turn of each session; "pending-" and the id of its message until it has a name. */
  turnIdBySession: ReadonlyMap<string, string>;
  /** The running turn of the conversation that is shown. */
  currentTurnId: string | null;
  isTyping: boolean;
  /** Ids of the messages that wait for the running turn to end, the next one first. */
  messageQueue: By<readonly string[]>;
  pausedQueues: By<boolean>;
  capabilitiesByConv: By<ConversationCapabilities>;
  /** Summaries of scheduled tasks that wait for the running turn to end. */
  pendingCronBySession: By<readonly Message[]>;

  /** Of the composer that is shown; its key is a conversation or a new chat's draft key. */
  pendingAttachments: readonly MessageAttachment[];
  composerAttachmentKey: string | null;
  /** Of the other composers, the one used last at the end. */
  composerAttachmentsByKey: By<readonly MessageAttachment[]>;
  composerFocusRequest: { composerKey: string } | null;
  pendingQuotesByConv: By<readonly QuotedRef[]>;
  /** Quotes that came back from a cancelled message were too many: for a message, or for the device. */
  quoteRestoreTruncatedByConv: By<boolean>;
  quoteCompatibilityLimitedByConv: By<boolean>;

  loadingHistory: boolean;
  loadingOlderByConv: By<true>;
  loadingNewerByConv: By<true>;
  /** Rises when the device replaces a conversation's stored transcript; present once it has named one. */
  historyGenerationByConv: By<number>;
  /** Rises with it, by one. What was asked for under a lower one is dropped. */
  historyEpochByConv: By<number>;
  /**
   * When a conversation lost all that was shown of it, because its device began a new transcript, and from when the last
   * message was that the old one had.
   */
  clearedByConv: By<{ heardAt: number; lastAt: number }>;
  /** Up to which write of the device the conversation is known. */
  historyDeltaCursorByConv: By<HistoryWatermark>;
  /** At most 64, the oldest first. */
  historyLoadFailureByConv: By<HistoryLoadFailure>;
  /** A conversation that is gone could not be entered there: no session can be trusted before the next sign-in. */
  historyFailureWindowOverflow: boolean;
  /** The timeline stands at something that was searched for, not where it was left. */
  searchAnchorActive: boolean;
  highlightMessageId: string | null;

  loadingSessions: boolean;
  sessionsLoadingByAgent: By<true>;
  sessionsFetchedAtByAgent: By<number>;
  /** The last list of conversations that was asked for didn't come. */
  hasListFailed: boolean;
  lastConversationIdByAgent: By<string>;
  /** The device makes the agent ready for its next chat. */
  agentWarmingUpByAgent: By<true>;
  /** Deleted in this window; no list brings them back. */
  locallyDeletedSessionIds: readonly string[];
  /** By composer. The page stays with them, and with what was written there, until the user goes on. */
  deletedInSight: By<DeletedChat>;
  /** Conversations that the page has to lead away from, at most 64, the oldest first. */
  sessionRouteRecoveryIds: readonly string[];
  creatingNewSession: boolean;
  /** How many blank chats the user has opened. What is said in each begins a conversation of its own. */
  blankChats: number;
  /** Made here; the device hasn't taken their first message yet. */
  sessionsAwaitingFirstSend: readonly { sessionId: string; resourceKey: string }[];
  /** Made here; the page doesn't show it yet. */
  pendingCreatedSession: { sessionId: string } | null;

  /** By conversation, or by `provisionalId` of an agent whose chat isn't made yet. */
  connectorOverridesByConv: By<readonly ChatConnectorOverride[]>;
  /** What the conversation's choice of connectors was confirmed under. */
  connectorOverrideAuthorityByConv: By<string>;
  connectorOverrideRevisionByConv: By<number>;
  /** Rises whenever an account or a device lets go of these chats. What began under a lower one is dropped. */
  connectorAuthorityEpoch: number;
};

export const emptyChatState = (connectorAuthorityEpoch = 0): ChatState => ({
  conversationsByAgent: {},
  activeConversationId: null,
  messagesByConv: {},
  streamingByMsgId: {},
  streamRecoveringByConv: {},
  feedbackPhaseByTurn: new Map(),
  terminalPaintByTurn: new Map(),
  turnIdBySession: new Map(),
  currentTurnId: null,
  isTyping: false,
  messageQueue: {},
  pausedQueues: {},
  capabilitiesByConv: {},
  pendingCronBySession: {},
  pendingAttachments: [],
  composerAttachmentKey: null,
  composerAttachmentsByKey: {},
  composerFocusRequest: null,
  pendingQuotesByConv: {},
  quoteRestoreTruncatedByConv: {},
  quoteCompatibilityLimitedByConv: {},
  loadingHistory: false,
  loadingOlderByConv: {},
  loadingNewerByConv: {},
  historyGenerationByConv: {},
  historyEpochByConv: {},
  clearedByConv: {},
  historyDeltaCursorByConv: {},
  historyLoadFailureByConv: {},
  historyFailureWindowOverflow: false,
  searchAnchorActive: false,
  highlightMessageId: null,
  loadingSessions: false,
  sessionsLoadingByAgent: {},
  sessionsFetchedAtByAgent: {},
  hasListFailed: false,
  lastConversationIdByAgent: {},
  agentWarmingUpByAgent: {},
  locallyDeletedSessionIds: [],
  deletedInSight: {},
  sessionRouteRecoveryIds: [],
  creatingNewSession: false,
  blankChats: 0,
  sessionsAwaitingFirstSend: [],
  pendingCreatedSession: null,
  connectorOverridesByConv: {},
  connectorOverrideAuthorityByConv: {},
  connectorOverrideRevisionByConv: {},
  connectorAuthorityEpoch,
});

/** Changes the chats in one step. */
export type SetChat = (change: Partial<ChatState> | ((state: ChatState) => Partial<ChatState>)) => void;
