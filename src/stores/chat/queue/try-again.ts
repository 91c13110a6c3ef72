import { BoundedMap } from "#shared/bounded-map.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";

const RETRY_MS = 10_000;

const retries = new BoundedMap<string, ReturnType<typeof setTimeout>>(64, clearTimeout);

/** A message found no way out, although the device seems to be there. */
export function tryQueueAgain(convId: string): void {
  clearTimeout(retries.get(convId));
  if (useConnectionStore.getState().phase !== "connected") return;
  const retry = () => {
    retries.delete(convId);
    chatFlows.drainNextQueued(convId);
  };
  retries.set(convId, setTimeout(retry, RETRY_MS));
}

/** What couldn't leave without the device leaves as soon as it is there again. The result ends that. */
export const sendQueuesOnConnection = (): (() => void) =>
  useConnectionStore.subscribe((now, before) => {
    const isBack = now.phase === "connected" && now.phase !== before.phase;
    const isOpen = now.socketStatus === "connected" && now.socketStatus !== before.socketStatus;
    if (!isBack && !isOpen) return;
    for (const convId of Object.keys(useChatStore.getState().messageQueue)) chatFlows.drainNextQueued(convId);
  });
