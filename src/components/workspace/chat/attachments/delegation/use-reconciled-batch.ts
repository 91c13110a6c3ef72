import { useEffect } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import {
  type DelegationState,
  isDelegationBatchTerminal,
  useDelegationStateStore,
} from "#src/stores/chat/delegation-state.ts";
import { isTurnRecentlyEnded } from "#src/stores/chat/endings/ended-turns.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { whileSeen } from "#src/services/page/on-return.ts";
import { inferUnscopedDelegationTurnId } from "./entries.ts";

const RECONCILE_MS = 5000;

const isActive = (batch: DelegationState | undefined): batch is DelegationState =>
  batch !== undefined && !isDelegationBatchTerminal(batch);

/** The batch on which the conversation's sub-agents work now. What the page has missed comes from the device's list. */
export function useReconciledBatch(agentId: string, sessionId: string): DelegationState | undefined {
  const client = useLocalServerClient();
  const batch = useDelegationStateStore(({ delegationsBySession }) => delegationsBySession.get(sessionId));
  const turnId = batch?.turnId;
  const isRunning = useChatStore(
    ({ turnIdBySession }) => turnId !== undefined && turnIdBySession.get(sessionId) === turnId,
  );
  useEffect(() => {
    if (!client) return undefined;
    const { isOver, end } = ownLife();
    const update = () => void reconcile(client, agentId, sessionId, isRunning, () => !isOver());
    const look = () => isActive(useDelegationStateStore.getState().delegationsBySession.get(sessionId)) && update();
    const rest = whileSeen(look, { everyMs: RECONCILE_MS });
    update();
    return () => {
      end();
      rest();
    };
  }, [client, agentId, sessionId, isRunning]);
  // What came of the tasks is summed up when their turn ends, and only the history tells it.
  useEffect(
    () => (isRunning ? () => void useChatStore.getState().loadIncrementalHistory(sessionId) : undefined),
    [isRunning, sessionId],
  );
  return isActive(batch) ? batch : undefined;
}

async function reconcile(
  client: LocalServerClient,
  agentId: string,
  sessionId: string,
  isRunning: boolean,
  isWanted: () => boolean,
) {
  const askedAt = Date.now();
  // The next round asks again.
  const listed = await client.listAgentDelegations(agentId, sessionId).catch(() => undefined);
  if (!listed || !isWanted()) return;
  const { delegationsBySession, applySnapshot, clearSession } = useDelegationStateStore.getState();
  const projection = delegationsBySession.get(sessionId);
  const entries = listed.filter(({ session_id }) => session_id === sessionId);
  if (entries.length === 0 && isActive(projection)) {
    // Live frames know of work that the list doesn't have yet, but not once the turn is over.
    if (!isRunning && isTurnRecentlyEnded(projection.turnId ?? "")) clearSession(sessionId);
    return;
  }
  const rows = entries.map((entry) => ({
    delegation_id: entry.delegation_id,
    session_id: sessionId,
    turn_id: inferUnscopedDelegationTurnId(entry, entries, projection),
    kind: "delegation",
    task_count: entry.task_count,
    updated_at: entry.updated_at,
    tasks: entry.tasks.map(({ index: task_index, goal, status }) => ({ task_index, goal, status })),
  }));
  applySnapshot(rows, askedAt, sessionId);
}
