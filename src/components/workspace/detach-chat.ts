import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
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

/** A key that is pressed in passing is let go of within that time. */
const KEY_HELD_MS = 200;

/** A drag that Escape has ended looks like a drop outside. Only then the key is let go of right after it. */
function unlessEscaped(onDrop: () => void): void {
  const scope = new Scope();
  const timer = setTimeout(() => {
    scope.end();
    onDrop();
  }, KEY_HELD_MS);
  scope.add(() => clearTimeout(timer));
  listen(scope, window, "keyup", ({ key }) => key === "Escape" && scope.end(), { capture: true });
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
    onDragEnd: ({ screenX: x, screenY: y }: { screenX: number; screenY: number }) =>
      unlessEscaped(() => open({ x, y })),
  };
}
