import { useChatStore } from "../store.ts";
import type { Message } from "../timeline/records.ts";

const isFilled = (text: string | undefined) => Boolean(text?.trim());
const CARDS = [
  "connectorGuide",
  "asyncTask",
  "cronTask",
  "workspaceChange",
  "deleteConfirm",
  "errorRecovery",
  "permissionRequest",
] as const satisfies (keyof Message)[];

/** Whether a stored reply says or did anything. */
export function messageHasVisibleSnapshotOutput(message: Message): boolean {
  const lists = [
    message.activities,
    message.todoList?.items,
    message.chatAttachments,
    message.subTasks,
    message.mediaRefs,
  ];
  return (
    isFilled(message.content) ||
    isFilled(message.streamingContent) ||
    lists.some((list) => list?.length) ||
    CARDS.some((card) => message[card] !== undefined)
  );
}

const ON_SCREEN = [
  "todoList",
  "delegationSummary",
  "audioSource",
  "canvasPreview",
  "fileReference",
  "task",
] as const satisfies (keyof Message)[];

/** Whether the reply shows anything now. Text that still streams counts. */
export function agentBubbleHasVisibleOutput(message: Message): boolean {
  return (
    messageHasVisibleSnapshotOutput(message) ||
    [message.attachments, message.fileReferences].some((list) => list?.length) ||
    ON_SCREEN.some((part) => message[part] !== undefined) ||
    isFilled(useChatStore.getState().streamingByMsgId[message.id])
  );
}
