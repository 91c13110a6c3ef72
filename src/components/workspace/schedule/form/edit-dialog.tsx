import { MessageCircle } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { taskForm } from "#src/stores/chat/drafts/form-names.ts";
import { jobDeliverTargets } from "#src/utils/schedule/deliver-targets.ts";
import { scheduleToHuman } from "#src/utils/schedule/schedule-text.ts";
import { type OrvellJob, orvellJobScopedKey } from "#src/utils/schedule/job.ts";
import {
  draftScheduleEqual,
  jobTimezone,
  jobToTaskDraft,
  SCHEDULE_IN_PAST,
  type TaskDraft,
  type TaskPatch,
} from "#src/utils/schedule/task-draft.ts";
import { agentOf, taskFailureText } from "../use-task-actions.ts";
import { DeliveryField } from "./delivery-field.tsx";
import { FormDrawer } from "./form-drawer.tsx";
import {
  buildTaskEditPatch,
  createScheduledTaskManualDraft,
  type ScheduledTaskManualDraft,
  taskModelOf,
  validateScheduledTaskManualDraft,
} from "./manual-draft.ts";
import { ScheduledTaskManualDialog } from "./manual-dialog.tsx";

export const isScheduleInPastError = (error: unknown): boolean =>
  error instanceof Error && (error.message === SCHEDULE_IN_PAST || /\bin the past\b/i.test(error.message));

const isModelUnsupportedError = (error: unknown, { model }: TaskPatch) =>
  model !== undefined && error instanceof LocalServerError && /\bmodel\b/i.test(error.message);

const toTaskDraft = (draft: ScheduledTaskManualDraft): TaskDraft => {
  const {
    agentId: _agent,
    repeatMode: _mode,
    repeatTimes: _times,
    deliverTargets: _to,
    model: _model,
    ...task
  } = draft;
  return task;
};

type ScheduledTaskEditDialogProps = {
  job: OrvellJob;
  delivery?: object | undefined;
  open: boolean;
  busy?: boolean;
  onClose: () => void;
  /** Leads to the agent, who can change what no form shows. */
  onEditInChat: () => unknown;
  /** Fails with the device's error. */
  onSave: (patch: TaskPatch) => Promise<void>;
};

/** Changes a task. What the form was opened with is what counts as unchanged, whatever happens to the task meanwhile. */
export function ScheduledTaskEditDialog(props: ScheduledTaskEditDialogProps) {
  const { job: given, delivery, open, busy: isBusy = false, onClose, onEditInChat, onSave } = props;
  const { t } = useTranslation("schedule");
  const [{ job, baseline, targets }] = useState(() => ({
    job: given,
    baseline: jobToTaskDraft(given),
    targets: delivery ? jobDeliverTargets(given) : undefined,
  }));
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState("");
  const busy = isBusy || isSaving;

  const save = async (edited: { draft?: TaskDraft; deliverTargets: readonly string[]; model?: string }) => {
    if (busy) return;
    let patch: TaskPatch;
    try {
      patch = buildTaskEditPatch({
        job,
        ...edited,
        baseline: baseline ?? undefined,
        baselineDeliverTargets: targets,
      });
    } catch (failure) {
      return setError(t(isScheduleInPastError(failure) ? "errors.scheduleInPast" : "manualDialog.validation"));
    }
    if (!Object.keys(patch).length) return onClose();
    setError("");
    setSaving(true);
    try {
      await onSave(patch);
      onClose();
    } catch (failure) {
      if (isScheduleInPastError(failure)) setError(t("errors.scheduleInPast"));
      else if (isModelUnsupportedError(failure, patch)) setError(t("model.unsupported"));
      else setError(taskFailureText(failure, t("errors.updateFailed")));
    } finally {
      setSaving(false);
    }
  };

  if (!baseline)
    return (
      <ReadonlyScheduleEditDialog
        job={job}
        targets={targets}
        open={open}
        busy={busy}
        error={error}
        onClose={onClose}
        onEditInChat={() => {
          onClose();
          onEditInChat();
        }}
        onSubmit={(deliverTargets) => save({ deliverTargets })}
      />
    );
  const { times = null } = (baseline.scheduleKind !== "once" && !baseline.hasExpiryDate && job.repeat) || {};
  return (
    <ScheduledTaskManualDialog
      mode="edit"
      open={open}
      form={taskForm(orvellJobScopedKey(job))}
      agentId={agentOf(job)}
      busy={busy}
      error={error}
      delivery={delivery}
      timezone={jobTimezone(job)}
      budget={times === null ? undefined : t("form.runs", { count: times })}
      initialDraft={{
        ...createScheduledTaskManualDraft(agentOf(job)),
        ...baseline,
        deliverTargets: targets ?? [],
        model: taskModelOf(job.model),
      }}
      validate={(draft) => {
        // The last day of a task that isn't planned anew may have come meanwhile.
        const isPlanned = !draftScheduleEqual(draft, baseline) || draft.expiryDate !== baseline.expiryDate;
        const hasExpiryDate = draft.hasExpiryDate && (isPlanned || !baseline.hasExpiryDate);
        const wrong = validateScheduledTaskManualDraft({ ...draft, hasExpiryDate });
        return isPlanned ? wrong : wrong.filter((field) => field !== "oncePast");
      }}
      onClose={onClose}
      onSubmit={(draft) =>
        save({ draft: toTaskDraft(draft), deliverTargets: draft.deliverTargets, model: draft.model })
      }
      onClearError={() => setError("")}
    />
  );
}

type ReadonlyProps = {
  job: OrvellJob;
  targets: readonly string[] | undefined;
  open: boolean;
  busy: boolean;
  error: string;
  onClose: () => void;
  onEditInChat: () => void;
  onSubmit: (targets: readonly string[]) => unknown;
};

/** For a schedule that the form can't show. It stays as it is. */
function ReadonlyScheduleEditDialog(props: ReadonlyProps) {
  const { job, targets, open, busy, error, onClose, onEditInChat, onSubmit } = props;
  const { t } = useTranslation("schedule");
  const [chosen, setChosen] = useState(targets ?? []);
  return (
    <FormDrawer
      open={open}
      title={t("form.editTitle")}
      isDirty={JSON.stringify(chosen) !== JSON.stringify(targets ?? [])}
      busy={busy}
      error={error}
      submitLabel={t("form.save")}
      onSubmit={() => onSubmit(chosen)}
      onClose={onClose}
    >
      <div>
        <h3 className="text-title font-semibold wrap-anywhere">{job.name}</h3>
        <p className="mt-3 rounded-control bg-fill px-3 py-2.5 text-small wrap-anywhere">
          {scheduleToHuman(job, jobTimezone(job))}
        </p>
        <p className="mt-1.5 text-caption text-tertiary">{t("form.lockedSchedule")}</p>
        <Button variant="outline" size="sm" className="mt-3" disabled={busy} onClick={onEditInChat}>
          <MessageCircle />
          {t("actions.editInChat")}
        </Button>
      </div>
      {targets && <DeliveryField agentId={agentOf(job)} chosen={chosen} onChange={setChosen} />}
    </FormDrawer>
  );
}
