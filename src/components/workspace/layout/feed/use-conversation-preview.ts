import { useCallback, useEffect, useRef, useState } from "react";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";

const OPEN_DELAY = 600;
const CLOSE_DELAY = 120;

export type PreviewTarget = { conversation: Conversation; anchor: HTMLElement };
type Preview = { target: PreviewTarget | null; open: boolean };
const NOTHING: Preview = { target: null, open: false };

/** Shows what a conversation is about once the pointer rests on it, and from then on at once for its neighbours. */
export function useRailConversationPreview() {
  const [{ target, open }, setPreview] = useState(NOTHING);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const after = useCallback((delay: number, change: (preview: Preview) => Preview) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setPreview(change), delay);
  }, []);
  useEffect(() => () => clearTimeout(timer.current), []);

  const show = useCallback(
    (conversation: Conversation, anchor: HTMLElement) => {
      clearTimeout(timer.current);
      setPreview((preview) => ({ ...preview, target: { conversation, anchor } }));
      after(OPEN_DELAY, (preview) => ({ ...preview, open: preview.target !== null }));
    },
    [after],
  );
  /** What closes keeps its content until it is gone. */
  const scheduleHide = useCallback(() => {
    setPreview((preview) => (preview.open ? preview : NOTHING));
    after(CLOSE_DELAY, (preview) => (preview.open ? { ...preview, open: false } : preview));
  }, [after]);
  const dismiss = useCallback(() => {
    clearTimeout(timer.current);
    setPreview(NOTHING);
  }, []);
  const isAwaited = target !== null;
  useEffect(() => {
    if (!isAwaited) return;
    // Who types, a new title for instance, has no eyes for what happens to lie under the pointer.
    window.addEventListener("keydown", dismiss);
    return () => window.removeEventListener("keydown", dismiss);
  }, [isAwaited, dismiss]);
  return { target, open, show, scheduleHide, dismiss };
}
