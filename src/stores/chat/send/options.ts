import type { ChatEntryId } from "#src/utils/chat/chat-entry-registry.ts";
import type { TurnObserver } from "../observers.ts";
import type { ChatSendContext, MessageAttachment, QuotedRef } from "#src/utils/chat/timeline/records.ts";
import type { TurnIntent } from "#src/utils/chat/turn-intent.ts";

export type SendOptions = {
  /** The place that the message is sent from; "main" when absent. */
  entryId?: ChatEntryId;
  /** The conversation that gets the message; the shown one when absent, a new one when null. */
  targetConversationId?: string | null;
  /** For a new conversation, which of the blank chats the user wrote it in; the shown one when absent. */
  blankChat?: number;
  preserveActiveConversation?: boolean;
  /** Files of a composer that go along. It gives them away when the message stands in its conversation. */
  includePendingAttachments?: readonly MessageAttachment[] | false;
  /** Absent sends what the composer holds, null none. */
  quotes?: readonly QuotedRef[] | null;
  /** A message that is sent again goes by the id that it had, so that it never runs twice. */
  clientMsgId?: string;
  /** False as soon as what the user began under has changed. */
  sourceIsCurrent?: () => boolean;
  context?: ChatSendContext;
  /** Leaves out what the surrounding screen would add to the context. */
  skipHostContext?: boolean;
  action?: string;
  intent?: TurnIntent;
  appElementAttachment?: MessageAttachment;
  responseMode?: string;
  goal?: { text?: string };
  cameraVisualReference?: unknown;
  turnObserver?: TurnObserver;
  /** The message stands in the conversation. Whether it arrives is still open. */
  onAccepted?: (convId: string, userMsgId: string) => void;
};

/** No proof of delivery: that is the message's `userStatus`. */
export type SendResult = { convId: string; userMsgId: string };

export type AgentMessage = {
  text: string;
  attachments?: readonly MessageAttachment[];
  conversationId?: string;
  /** False when the words were sent before anyone can have read what the agent asks by now. */
  isAnswer?: boolean;
  /** The question for which it was said: it answers no other one, and is no message of its own. */
  questionItemId?: string;
  turnObserver?: TurnObserver;
  onAccepted?: SendOptions["onAccepted"];
};
export type AgentSendResult =
  | { ok: true; conversationId: string; userMessageId: string }
  | { ok: false; error: string };

export type AgentWaitOptions = {
  preserveActiveConversation?: boolean;
  targetConversationId?: string;
  context?: ChatSendContext;
  entryId?: ChatEntryId;
  onDispatched?: (convId: string) => void;
  timeoutMs?: number;
};
export type AgentTurnOutcome = { ok: true; summary?: string } | { ok: false; error: string };
