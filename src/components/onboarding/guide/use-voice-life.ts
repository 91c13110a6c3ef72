import { useEffect } from "react";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import type { GuideConversation } from "#src/stores/guide/conversation.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

/** Nobody is heard who looks elsewhere, signs out or works with another device. */
export function useVoiceLife(talk: GuideConversation): void {
  useEffect(() => {
    const life = new Scope();
    const { voice } = talk;
    life.add(subscribeSessionEpochBoundary(() => voice.end()));
    life.add(useConnectionStore.subscribe(() => talk.isOver && voice.leave()));
    listen(life, document, "visibilitychange", () => document.hidden && voice.rest());
    return () => life.end();
  }, [talk]);
}
