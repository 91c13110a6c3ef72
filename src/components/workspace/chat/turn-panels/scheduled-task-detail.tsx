import { type ReactNode, useEffect, useId, useMemo } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useScheduledTaskDetailStore } from "#src/stores/chat/scheduled-task-detail.ts";
import { type ChatViewScope, chatViewKey } from "#src/stores/chat/view-state/scope.ts";

const Drawer = laterComponent(
  async () => (await import("../../schedule/scheduled-task-detail-drawer.tsx")).ScheduledTaskDetailDrawer,
);

type ScheduledTaskDetail = {
  /** Undefined where no task can be looked at. */
  openTask: ((jobId: string) => void) | undefined;
  /** To be placed in the panel. */
  detail: ReactNode;
};

/** Lets the messages of one panel show a scheduled task beside them. It closes with the conversation. */
export function useChatScheduledTaskDetail(scope: ChatViewScope | undefined, agentId: string): ScheduledTaskDetail {
  const owner = useId();
  const open = useScheduledTaskDetailStore((state) => state.open);
  const close = useScheduledTaskDetailStore((state) => state.close);
  const request = useScheduledTaskDetailStore((state) => (state.request?.owner === owner ? state.request : null));
  const key = scope && chatViewKey(scope);
  useEffect(() => () => close(owner), [close, owner]);
  const openTask = useMemo(
    () => (scope && agentId ? (jobId: string) => open(owner, scope, { agentId, jobId }) : undefined),
    [open, owner, scope, agentId],
  );
  const isHere = request !== null && chatViewKey(request.scope) === key;
  return {
    openTask,
    detail: isHere && <Drawer key={key} target={request.target} onClose={() => close(owner)} />,
  };
}
