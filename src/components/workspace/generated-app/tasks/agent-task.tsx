import { Pause, Pencil, Play, Trash2 } from "lucide-react";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { ScheduledTaskEditDialog } from "#src/components/workspace/schedule/form/edit-dialog.tsx";
import { TaskRuns } from "#src/components/workspace/schedule/runs/task-runs.tsx";
import { useTaskActions } from "#src/components/workspace/schedule/use-task-actions.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import type { AppTask } from "#src/services/apps/beside/tasks.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { deriveStatus, type OrvellJob, switchOf } from "#src/utils/schedule/job.ts";
import { ownLife } from "#src/utils/session/index.ts";

type AgentTaskProps = {
  client: LocalServerClient;
  agentId: string;
  task: AppTask;
  /** To the agent itself, who can change what no form shows. */
  openChat: () => void;
  /** Stands there where the device has no such task of the agent. */
  children: ReactNode;
};

/** The agent's own task behind one of an app: it can be run, paused, changed and deleted, and its runs be opened. */
export function AgentTask({ client, agentId, task, openChat, children }: AgentTaskProps) {
  const { t } = useTranslation("schedule");
  const { spec_id: specId, name } = task;
  const [job, setJob] = useState<OrvellJob | null>();
  const [isEdited, setEdited] = useState(false);
  const { actions, busy } = useTaskActions();
  const [changes, setChanges] = useState(0);
  const show = useEffectEvent((jobs?: readonly OrvellJob[]) =>
    setJob((before) =>
      // What the device can't tell now is as it was.
      jobs
        ? (jobs.find((one) => one.id === specId) ?? jobs.find((one) => one.name === name) ?? null)
        : (before ?? null),
    ),
  );
  // Whatever happens to it shows on the board first.
  const stamp = JSON.stringify(task);
  useEffect(() => {
    const { take, end } = ownLife();
    const look = async (..._reasons: unknown[]) => {
      const jobs = await createCronJobsClient(client, agentId)
        .list(true)
        .catch(() => undefined);
      take(jobs, show);
    };
    void look(stamp, changes);
    return end;
  }, [client, agentId, stamp, changes]);
  if (job === undefined) return null;
  if (job === null) return children;
  const act = (work: Promise<unknown>) => void work.then(() => setChanges((before) => before + 1));
  const turn = switchOf(job);
  const status = deriveStatus(job);
  const isBusy = busy.length > 0;
  return (
    <div className="px-3 pb-3">
      <div className="flex flex-wrap gap-2">
        {status !== "staged" && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => act(actions.runNow(job))}>
            <Play />
            {t("actions.runNow")}
          </Button>
        )}
        {status !== "done" && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => act(actions.toggle(job))}>
            {turn === "pause" ? <Pause /> : <Play />}
            {t(`actions.${turn}`)}
          </Button>
        )}
        <Button variant="outline" size="sm" onClick={() => setEdited(true)}>
          <Pencil />
          {t("actions.edit")}
        </Button>
        <Button variant="outline" size="sm" disabled={isBusy} onClick={() => act(actions.remove(job))}>
          <Trash2 />
          {t("actions.delete")}
        </Button>
      </div>
      <TaskRuns job={job} agentId={agentId} />
      {isEdited && (
        <ScheduledTaskEditDialog
          open
          job={job}
          delivery={job.deliver_targets && {}}
          onClose={() => setEdited(false)}
          onEditInChat={() => {
            setEdited(false);
            openChat();
          }}
          onSave={async (patch) => {
            await actions.save(client.deviceSn, job, patch);
            setChanges((before) => before + 1);
          }}
        />
      )}
    </div>
  );
}
