import type { ComponentType } from "react";
import type { ChatEntryId } from "#src/utils/chat/chat-entry-registry.ts";
import type { ChatAttachment, RecoveryAction } from "#src/utils/chat/timeline/records.ts";

/** What each card is given by the slot. */
export type AttachmentRendererProps = {
  attachment: ChatAttachment;
  convId: string;
  entryId?: ChatEntryId | undefined;
  turnId?: string | undefined;
  /** Ways out of a failure that lead out of the chat; absent where none can be taken. */
  onNoticeAction?: ((action: RecoveryAction, label: string) => void) | undefined;
  /** Asks the agent the same once more. */
  onRetry?: (() => Promise<void>) | undefined;
  suppressNoticeActions?: boolean | undefined;
};

export type AttachmentVisibilityContext = {
  suppressNoticeActions: boolean;
  currentAgentId: string | null;
  /** The messengers that the agent is connected with. */
  boundChannelKinds: ReadonlySet<string>;
};

export type AttachmentRenderer = {
  Component: ComponentType<AttachmentRendererProps>;
  /** False exactly when the component would draw nothing. */
  isVisible?: (attachment: ChatAttachment, context: AttachmentVisibilityContext) => boolean;
  /** Some cards stay although the user has put them away. */
  isVisibleWhenDismissed?: (attachment: ChatAttachment, context: AttachmentVisibilityContext) => boolean;
};
