import { useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import {
  type DelegationState,
  type DelegationTask,
  useDelegationStateStore,
} from "#src/stores/chat/delegation-state.ts";
import { LazyDelegationViewer } from "./lazy-viewer.tsx";
import { RunningBatch } from "./running-batch.tsx";
import { taskLabel } from "./task-label.ts";
import { useReconciledBatch } from "./use-reconciled-batch.ts";

type DelegationBannerProps = { agentId: string; conversationId: string };

/** The sub-agents that are at work for the conversation, wherever it is scrolled to. */
export function DelegationBanner({ agentId, conversationId }: DelegationBannerProps) {
  const { t } = useTranslation(["common", "chat"]);
  const batch = useReconciledBatch(agentId, conversationId);
  // Who follows a task wants to see its end, also when nobody is at work any more.
  const [watched, watch] = useState<{ task: DelegationTask; batch: DelegationState }>();
  const status = useDelegationStateStore(({ delegationsBySession }) => {
    const latest = delegationsBySession.get(conversationId);
    const task = watched && latest?.turnId === watched.batch.turnId && latest?.tasks.get(watched.task.taskIndex);
    // The next batch of the same turn has other sub-agents under the same numbers.
    const { subagentId } = watched?.task ?? {};
    return task && (subagentId ?? task.subagentId) === task.subagentId ? task.status : undefined;
  });
  return (
    <>
      {batch && <RunningBatch agentId={agentId} batch={batch} onWatch={(task) => watch({ task, batch })} />}
      <LazyDelegationViewer
        task={
          watched && {
            title: taskLabel(watched.task, t),
            agentId,
            sessionId: conversationId,
            turnId: watched.batch.turnId,
            taskIndex: watched.task.taskIndex,
            delegationId: watched.batch.delegationId,
            taskStatus: status,
          }
        }
        onClose={() => watch(undefined)}
      />
    </>
  );
}
