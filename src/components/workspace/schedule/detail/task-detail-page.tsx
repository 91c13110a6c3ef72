import { MessageCircle, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import type { CronRunLocator } from "#src/utils/schedule/runs/run-records.ts";
import { TaskRuns } from "../runs/task-runs.tsx";
import { agentOf } from "../use-task-actions.ts";
import { DetailPane } from "./detail-pane.tsx";
import { TaskDetailPlaceholderPage, TaskHeader, TaskMenu } from "./detail-page.tsx";

export type TaskDetailActions = Record<
  "runNow" | "toggle" | "remove" | "edit" | "openConversation",
  (job: OrvellJob) => void
>;

type TaskDetailPageProps = {
  /** Undefined while it isn't known, or no longer there. */
  job: OrvellJob | undefined;
  isLoading: boolean;
  /** Stands in its place while the device can't say whether it is there. */
  unread?: ReactNode;
  isBeside: boolean;
  isBusy: boolean;
  /** The run that one came for. */
  runLocator: CronRunLocator | undefined;
  onBack: () => void;
  /** Opens the talk about it, unless it is open. */
  onDiscuss: (() => void) | undefined;
  actions: TaskDetailActions;
};

/** One task with its runs, as a sheet beside the list or in its place. */
export function TaskDetailPage(props: TaskDetailPageProps) {
  const { job, isLoading, unread, isBeside, isBusy, runLocator, onBack, onDiscuss, actions } = props;
  const { t } = useTranslation("schedule");
  if (!job && unread)
    return (
      <>
        <TaskHeader onBack={onBack} isBeside={isBeside} />
        {unread}
      </>
    );
  if (!job)
    return <TaskDetailPlaceholderPage state={isLoading ? "loading" : "gone"} onBack={onBack} isBeside={isBeside} />;
  return (
    <>
      <TaskHeader onBack={onBack} isBeside={isBeside}>
        {onDiscuss && (
          <Button variant="ghost" size="toolbar-icon" aria-label={t("taskDetail.discuss")} onClick={onDiscuss}>
            <MessageCircle />
          </Button>
        )}
        <TaskMenu
          items={[
            {
              key: "chat",
              label: t("actions.openConversation"),
              icon: <MessageCircle />,
              onClick: () => actions.openConversation(job),
            },
            { key: "divider", type: "divider" },
            {
              key: "delete",
              label: t("actions.delete"),
              icon: <Trash2 />,
              danger: true,
              disabled: isBusy,
              onClick: () => actions.remove(job),
            },
          ]}
        />
      </TaskHeader>
      <DetailPane
        job={job}
        isPage={!isBeside}
        isBusy={isBusy}
        onRunNow={() => actions.runNow(job)}
        onTogglePause={() => actions.toggle(job)}
        onEdit={() => actions.edit(job)}
      >
        <TaskRuns job={job} agentId={agentOf(job)} locator={runLocator} />
      </DetailPane>
    </>
  );
}
