import { BoundedMap } from "#shared/bounded-map.ts";
import { useChatStore } from "../store.ts";
import { isRunning } from "#src/utils/chat/timeline/status-rank.ts";
import { turnFeedback } from "../turn-feedback.ts";
import { without } from "#src/utils/without.ts";
import { agentBubbleHasVisibleOutput } from "./visible-output.ts";

/** How long the chat says that a running turn is coming back. */
const RECOVERING_MS = 30_000;
const MOST_RECOVERING = 64;

const watchdogs = new BoundedMap<string, ReturnType<typeof setTimeout>>(MOST_RECOVERING, (watchdog, convId) => {
  clearTimeout(watchdog);
  clearStreamRecovering(convId);
});

/** The running turn comes back and has nothing to show yet. */
export function markStreamRecoveringIfHidden(convId: string, turnId?: string): void {
  const host = useChatStore.getState().messagesByConv[convId]?.find(isRunning);
  if (host && agentBubbleHasVisibleOutput(host)) return;
  if (turnId) turnFeedback.setTurnFeedback(turnId, convId, "recovering", "resume_in_flight");
  clearTimeout(watchdogs.get(convId));
  watchdogs.set(
    convId,
    setTimeout(() => clearStreamRecovering(convId), RECOVERING_MS),
  );
  useChatStore.setState(({ streamRecoveringByConv }) => ({
    streamRecoveringByConv: { ...streamRecoveringByConv, [convId]: Date.now() },
  }));
}

export function clearStreamRecovering(convId: string): void {
  if (!convId) return;
  turnFeedback.clearTurnFeedbackForConv(convId);
  clearTimeout(watchdogs.get(convId));
  watchdogs.delete(convId);
  useChatStore.setState(({ streamRecoveringByConv }) => ({
    streamRecoveringByConv: without(streamRecoveringByConv, convId),
  }));
}

export function clearAllStreamRecovering(): void {
  for (const convId of watchdogs.keys()) clearStreamRecovering(convId);
}
