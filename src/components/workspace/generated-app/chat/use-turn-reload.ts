import { useEffect, useEffectEvent, useState } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";

/** Rises by one at the end of each turn of a conversation, however it ended. */
export function useAppSessionTurnReload(conversationId: string | null, onTurnEnded?: () => void): number {
  const [ended, setEnded] = useState(0);
  const onEnd = useEffectEvent(() => {
    setEnded((before) => before + 1);
    onTurnEnded?.();
  });
  useEffect(() => {
    if (!conversationId) return undefined;
    const isRunning = () => useChatStore.getState().turnIdBySession.has(conversationId);
    let was = isRunning();
    return useChatStore.subscribe(() => {
      const is = isRunning();
      if (was && !is) onEnd();
      was = is;
    });
  }, [conversationId]);
  return ended;
}
