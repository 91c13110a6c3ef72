import { BoundedMap } from "#shared/bounded-map.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";

const RETRY_MS = 10_000;
/** Over a new connection the device says within a moment which turns run; nothing leaves into the middle of one. */
const TOLD_MS = 1000;

const retries = new BoundedMap<string, ReturnType<typeof setTimeout>>(64, clearTimeout);

/** For a message that found no way out, although the device seems to be there. */
export function tryQueueAgain(convId: string, afterMs = RETRY_MS): void {
  clearTimeout(retries.get(convId));
  if (useConnectionStore.getState().phase !== "connected") return;
  const retry = () => {
    retries.delete(convId);
    chatFlows.drainNextQueued(convId);
  };
  retries.set(convId, setTimeout(retry, afterMs));
}

export function forgetRetries(): void {
  for (const retry of retries.values()) clearTimeout(retry);
  retries.clear();
}

/** Lets these queues go on, now that the device is there: at the latest when it should have told what runs. */
export function sendQueuesSoon(convIds: Iterable<string>): void {
  for (const convId of convIds) tryQueueAgain(convId, TOLD_MS);
}

/** What couldn't leave without the device leaves when it is there again. The result ends that. */
export const sendQueuesOnConnection = (): (() => void) =>
  useConnectionStore.subscribe((now, before) => {
    const isBack = now.phase === "connected" && now.phase !== before.phase;
    const isOpen = now.socketStatus === "connected" && now.socketStatus !== before.socketStatus;
    if (isBack || isOpen) sendQueuesSoon(Object.keys(useChatStore.getState().messageQueue));
  });
