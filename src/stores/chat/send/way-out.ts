import type { ChatClient } from "#src/services/chat/chat-client.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";

/** A device whose services start anew is mostly back by then. */
const RESTART_MS = 25_000;
/** Nobody sees a message as unsent before it is certain that the device is away. */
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
  const lastTryAt = Date.now() + RESTART_MS;
  for (;;) {
    const shown = useChatStore.getState().activeConversationId;
    // Whoever sends and then looks at another conversation takes the socket away; the message gets one of its own.
    const wasTakenAway = () => useChatStore.getState().activeConversationId !== shown;
    try {
      return await chatFlows.chatClientFor(agentId, convId);
    } catch (error) {
      const canWait = isWanted() && Date.now() < lastTryAt;
      if (canWait && !wasTakenAway()) onWait?.();
      if (!canWait || !(wasTakenAway() || (await isWorthAnotherTry())) || !isWanted()) {
        throw new NoWayError("no socket to send it over", { cause: error });
      }
    }
  }
}

/** Settles as soon as a way or a socket is there, and after a while with whether the device still seems to be. */
function isWorthAnotherTry(): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const end = useConnectionStore.subscribe(({ phase, result, socketStatus }, before) => {
    const isNew = result !== before.result || phase !== before.phase;
    const isOpen = socketStatus === "connected" && socketStatus !== before.socketStatus;
    if (phase === "connected" && (isNew || isOpen)) resolve(true);
  });
  const timer = setTimeout(() => resolve(useConnectionStore.getState().phase === "connected"), NEXT_TRY_MS);
  return promise.finally(() => {
    end();
    clearTimeout(timer);
  });
}
