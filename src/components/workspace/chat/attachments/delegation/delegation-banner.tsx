import { useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import type { DelegationTask } from "#src/stores/chat/delegation-state.ts";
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
  const [watched, watch] = useState<{ task: DelegationTask; turnId: string | undefined }>();
  return (
    <>
      {batch && (
        <RunningBatch agentId={agentId} batch={batch} onWatch={(task) => watch({ task, turnId: batch.turnId })} />
      )}
      {watched && (
        <LazyDelegationViewer
          open
          onClose={() => watch(undefined)}
          title={taskLabel(watched.task, t)}
          agentId={agentId}
          sessionId={conversationId}
          turnId={watched.turnId}
          taskIndex={watched.task.taskIndex}
        />
      )}
    </>
  );
}
