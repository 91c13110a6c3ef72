import { createContext, useContext } from "react";
import type { ChatEntryId } from "#src/utils/chat/chat-entry-registry.ts";
import type { SendOptions } from "#src/stores/chat/send/options.ts";
import type { ChatSendContext, RecoveryAction } from "#src/utils/chat/timeline/records.ts";
import type { ChatViewScope } from "#src/stores/chat/view-state/scope.ts";
import type { ChatInputSendResult } from "../send-result.ts";

/** What all messages of a panel share. */
export type MessageSurroundings = {
  agentId: string;
  conversationId: string | null;
  /** Under this the view is remembered; without it only as long as it is shown. */
  scope?: ChatViewScope | undefined;
  entryId?: ChatEntryId | undefined;
  /** What goes along with every message from here, asked when it is sent. */
  hostContext?: (() => ChatSendContext | undefined) | undefined;
  /** Whoever has sent something from within a message wants to see what comes of it. */
  toEnd?: (() => void) | undefined;
  /** Whether the user still sees the conversation. Without it, that is the one that is open. */
  isShown?: (() => boolean) | undefined;
  /** The host sends instead of the chat. */
  onSend?: ((text: string, options?: SendOptions) => Promise<ChatInputSendResult>) | undefined;
  /** Shows a scheduled task beside the messages. */
  openTask?: ((jobId: string) => void) | undefined;
} & WaysOn;

/** Ways out of a failure that the host of the messages knows. */
export type WaysOn = {
  canRecover?: (action: RecoveryAction) => boolean;
  onErrorRecoveryAction?: (action: RecoveryAction, label: string, messageId?: string) => void;
};

export const MessageContext = createContext<MessageSurroundings>({ agentId: "", conversationId: null });
export const useMessageContext = (): MessageSurroundings => useContext(MessageContext);
