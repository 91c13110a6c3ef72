import { BoundedMap } from "#shared/bounded-map.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { imDeviceKey } from "../channels.ts";
import { KeyFlow, type KeyFlowTarget } from "./flow.ts";

/** Set-ups within chats. Their cards come and go while one scrolls; a card that is back finds its own again. */
const flows = new BoundedMap<string, KeyFlow>(50, (flow) => flow.leave());
subscribeSessionEpochBoundary(() => {
  for (const flow of flows.values()) flow.leave();
  flows.clear();
});
// The host gives back what a page leaves on the device; in a browser only the page itself can.
window.addEventListener("pagehide", () => {
  for (const flow of flows.values()) flow.leave();
});

const keyOf = ({ conversationId, agentId, platform }: KeyFlowTarget) =>
  JSON.stringify([imDeviceKey(), conversationId, agentId, platform.id]);

export const standingChatFlow = (target: KeyFlowTarget): KeyFlow | undefined => flows.get(keyOf(target));

export function beginChatFlow(target: KeyFlowTarget): KeyFlow {
  const standing = standingChatFlow(target);
  if (standing) endChatFlow(standing);
  const flow = new KeyFlow(target);
  flows.set(keyOf(target), flow);
  flow.enter();
  return flow;
}

/** The page may work with another device by now; the flow still belongs to its own. */
export function endChatFlow(flow: KeyFlow): void {
  flow.leave();
  for (const [key, one] of flows) if (one === flow) flows.delete(key);
}
