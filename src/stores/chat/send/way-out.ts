import type { ChatClient } from "#src/services/chat/chat-client.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { textsAreCopied } from "../kept/texts.ts";
import { useChatStore } from "../store.ts";

/** A device whose services start anew, or that has lost its network for a moment, is mostly back by then. */
const LONGEST_WAIT_MS = 25_000;
const NEXT_TRY_MS = 3000;

/** Nothing is wrong with the message: there is no way to the device now. */
export class NoWayError extends Error {}

type WayOut = {
  /** Whether what is to be sent still is. */
  isWanted: () => boolean;
  /** It takes longer than it should. */
  onWait?: () => void;
};

/**
 * The socket over which something of a conversation leaves. Where none opens, the device may only have another way by
 * now, or its services may be starting: what the user has sent waits for that, and goes by itself.
 */
export async function wayOut(agentId: string, convId: string, { isWanted, onWait }: WayOut): Promise<ChatClient> {
  await textsAreCopied();
  const lastTryAt = performance.now() + LONGEST_WAIT_MS;
  for (;;) {
    const shown = useChatStore.getState().activeConversationId;
    // Whoever sends and then looks at another conversation takes the socket away; the message gets one of its own.
    const wasTakenAway = () => useChatStore.getState().activeConversationId !== shown;
    try {
      return await chatFlows.chatClientFor(agentId, convId);
    } catch (error) {
      if (isWanted() && !wasTakenAway() && performance.now() < lastTryAt) {
        onWait?.();
        await nextChance(lastTryAt);
      }
      if (!isWanted() || performance.now() >= lastTryAt)
        throw new NoWayError("no socket to send it over", { cause: error });
    }
  }
}

/** Settles with a new way or an open socket, and after a while in any case, unless the device is known to be away. */
function nextChance(lastTryAt: number): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const end = useConnectionStore.subscribe(({ phase, result, socketStatus }, before) => {
    const isNew = result !== before.result || phase !== before.phase;
    const isOpen = socketStatus === "connected" && socketStatus !== before.socketStatus;
    if (phase === "connected" && (isNew || isOpen)) resolve();
  });
  const timers = [
    setTimeout(() => useConnectionStore.getState().phase === "connected" && resolve(), NEXT_TRY_MS),
    setTimeout(resolve, lastTryAt - performance.now()),
  ];
  return promise.finally(() => {
    end();
    timers.forEach(clearTimeout);
  });
}
