import { useConnectionStore } from "../../connection/index.ts";
import { letGoOn } from "../going-on.ts";

const RETRY_MS = 10_000;
/** Over a new connection the device says within a moment which turns run; nothing leaves into the middle of one. */
const TOLD_MS = 1000;

type Timer = ReturnType<typeof setTimeout>;

/**
 * The queues that rest before their next try. Without a connection, they rest until there is one. None gives way to another:
 * those that found no room would try one after the other, again and again.
 */
const rests = new Map<string, Timer | undefined>();

export const isQueueResting = (convId: string): boolean => rests.has(convId);

/** For a message that found no way out, although the device seems to be there. */
export function tryQueueAgain(convId: string, afterMs = RETRY_MS): void {
  clearTimeout(rests.get(convId));
  const isConnected = useConnectionStore.getState().phase === "connected";
  rests.set(convId, isConnected ? setTimeout(() => tryQueueNow(convId), afterMs) : undefined);
}

/** The device has just shown that it is there, or the user wants another try. */
export function tryQueueNow(convId: string): void {
  clearTimeout(rests.get(convId));
  rests.delete(convId);
  letGoOn(convId);
}

export function forgetRetries(): void {
  for (const timer of rests.values()) clearTimeout(timer);
  rests.clear();
}

/** Lets these queues go on when the device should have told what runs. */
export function sendQueuesSoon(convIds: Iterable<string>): void {
  for (const convId of convIds) tryQueueAgain(convId, TOLD_MS);
}

/** What couldn't leave without the device leaves when it is there again. The result ends that. */
export const sendQueuesOnConnection = (): (() => void) =>
  useConnectionStore.subscribe((now, before) => {
    const isBack = now.phase === "connected" && now.phase !== before.phase;
    const isOpen = now.socketStatus === "connected" && now.socketStatus !== before.socketStatus;
    if (isBack || isOpen) sendQueuesSoon([...rests.keys()]);
  });
