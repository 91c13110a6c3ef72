import { chatFlows, chatFlowsFilled } from "./flows.ts";
import { useChatStore } from "./store.ts";
import { useTurnStateStore } from "./turn-state.ts";

/**
 * What waits in a conversation goes on by itself: reports of scheduled tasks, messages, and the socket that stayed for a
 * turn. Whatever holds them back calls `letGoOn` when it doesn't any more, and need not know what waits or what else
 * still holds it. What the stores say is seen here: that a turn has ended, or that the device has the conversation after all.
 */
const free = new Set<string>();
let steps = 0;

/** Something that held the conversation back has let go of it. */
export function letGoOn(convId: string): void {
  if (free.size === 0 && steps === 0) void chatFlowsFilled.then(goOn);
  free.add(convId);
}

/**
 * Whatever `work` ends is through before anything follows, and that follows at once: nobody sees the conversation idle in
 * between.
 */
export function inOneStep(work: () => void): void {
  steps++;
  try {
    work();
  } finally {
    steps--;
    if (steps === 0) goOn();
  }
}

function goOn(): void {
  const convIds = [...free];
  free.clear();
  let isAnyIdle = false;
  for (const convId of convIds) {
    try {
      chatFlows.flushPendingCronMessages(convId);
      if (!chatFlows.drainNextQueued(convId)) isAnyIdle = true;
    } catch (error) {
      // Others don't wait for ever because of it.
      console.error("[chat] what waits in a conversation can't go on:", convId, error);
    }
  }
  if (isAnyIdle) chatFlows.syncChatConnectionToActiveSelection();
}

type Holds = ReadonlyMap<string, unknown>;
function seeWhatIsGone(now: Holds, before: Holds): void {
  if (now !== before) for (const convId of before.keys()) if (!now.has(convId)) letGoOn(convId);
}
useTurnStateStore.subscribe((now, before) => seeWhatIsGone(now.turnStateBySession, before.turnStateBySession));
useChatStore.subscribe((now, before) => {
  seeWhatIsGone(now.turnIdBySession, before.turnIdBySession);
  const [failures, earlier] = [now.historyLoadFailureByConv, before.historyLoadFailureByConv];
  if (failures !== earlier) for (const convId of Object.keys(earlier)) if (!failures[convId]) letGoOn(convId);
});
