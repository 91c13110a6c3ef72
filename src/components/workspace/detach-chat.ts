import { useConnectionStore } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";

type Chat = { agentId: string; conversationId: string; title: string };

/** Opens a window of its own for a conversation. Undefined where no such window can be opened. */
export function chatWindowOpener(chat: Chat): ((droppedAt?: { x: number; y: number }) => void) | undefined {
  const openWindow = desktop()?.window?.openDetachedChat;
  if (!openWindow) return undefined;
  return (droppedAt) => {
    const { targetSn } = useConnectionStore.getState();
    if (targetSn) void openWindow({ ...chat, deviceSn: targetSn, ...(droppedAt && { droppedAt }) });
  };
}

/**
 * What an element needs so that the conversation behind it gets a window of its own by a double click, or by being
 * dragged out of this window. Nothing where no such window can be opened.
 */
export function detachChatHandle(chat: Chat) {
  const open = chatWindowOpener(chat);
  if (!open) return {};
  return {
    draggable: true,
    onDoubleClick: () => open(),
    onDragEnd: ({ screenX, screenY }: { screenX: number; screenY: number }) => open({ x: screenX, y: screenY }),
  };
}
