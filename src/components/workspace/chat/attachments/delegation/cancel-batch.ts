import { t } from "#src/i18n/chat.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { isDelegationTaskTerminal } from "#src/utils/chat/converters/delegation.ts";
import {
  type DelegationState,
  type DelegationTask,
  useDelegationStateStore,
} from "#src/stores/chat/delegation-state.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { tellUser } from "#src/utils/notices.ts";
import { pickDelegationEntryForCancellation } from "./entries.ts";

type Batch = { client: LocalServerClient; agentId: string; sessionId: string; projection: DelegationState };

function markInterrupted(sessionId: string, tasks: readonly DelegationTask[]): void {
  const polled = tasks.map(({ taskIndex: index }) => ({ index, status: "interrupted" }));
  useDelegationStateStore.getState().applyTaskStatusPoll(sessionId, polled);
}

/** Whoever has asked for it must not believe that the helpers have stopped. */
const sayThatTheyGoOn = (cause?: unknown) =>
  tellUser("error", changeFailureText(cause, t("chat:card.actionFailed")), { cause });

/** Stops all tasks of a batch. It never guesses which one is meant: what can't be told for certain is left alone. */
export async function cancelBatch(batch: Batch): Promise<void> {
  try {
    const { turnIdBySession, cancelCurrentTurn } = useChatStore.getState();
    const { sessionId, projection } = batch;
    const running = turnIdBySession.get(sessionId);
    // The turn takes its tasks with it.
    if (running !== undefined && running === projection.turnId) await cancelCurrentTurn(sessionId);
    else if (!(await cancelOnDevice(batch))) await interruptAll(batch);
  } catch (error) {
    console.warn("[delegation] cancel batch failed", error);
    sayThatTheyGoOn(error);
  }
}

/** False when the device's list has no row that can only be this batch. */
async function cancelOnDevice({ client, agentId, sessionId, projection }: Batch): Promise<boolean> {
  const id =
    projection.delegationId ??
    pickDelegationEntryForCancellation(await client.listAgentDelegations(agentId, sessionId), sessionId, projection)
      ?.delegation_id;
  if (id === undefined) return false;
  const { interrupted } = await client.cancelDelegation(agentId, id);
  if (interrupted) markInterrupted(sessionId, [...projection.tasks.values()]);
  return true;
}

async function interruptAll({ client, agentId, sessionId, projection }: Batch): Promise<void> {
  const running = [...projection.tasks.values()].filter(({ status }) => !isDelegationTaskTerminal(status));
  const bySubagent = Map.groupBy(running, ({ subagentId }) => subagentId);
  const subagents = [...bySubagent].flatMap(([id, tasks]) => (id ? [{ id, tasks }] : []));
  if (subagents.length === 0) {
    console.warn("[delegation] no safe cancellation target", sessionId, projection.turnId);
    sayThatTheyGoOn();
    return;
  }
  let failure: unknown;
  const stopped = await Promise.all(
    subagents.map(async ({ id, tasks }) => {
      try {
        return (await client.interruptSubagent(agentId, id)).interrupted ? tasks : [];
      } catch (error) {
        console.warn("[delegation] interrupt fallback failed", error);
        failure = error;
        return [];
      }
    }),
  );
  markInterrupted(sessionId, stopped.flat());
  if (failure !== undefined) sayThatTheyGoOn(failure);
}
