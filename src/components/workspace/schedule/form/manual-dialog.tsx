import { useEffect, useRef, useState } from "react";
import { Field, fieldBox, Input } from "#src/components/ui/input.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { changedFields, changesLeftIn, useKeptWords } from "#src/hooks/use-kept-words.ts";
import { useTranslation } from "#src/i18n/schedule.ts";
import type { KeptText } from "#src/stores/chat/drafts/kept-text.ts";
import { useDeviceTimezone } from "#src/stores/schedules/device-timezone.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { DeliveryField } from "./delivery-field.tsx";
import { FormDrawer } from "./form-drawer.tsx";
import {
  createScheduledTaskManualDraft,
  type DraftField,
  draftToKeep,
  keptDraft,
  type ScheduledTaskManualDraft,
  validateScheduledTaskManualDraft,
} from "./manual-draft.ts";
import { ScheduleSelectField } from "./schedule-select-field.tsx";
import { TaskModelPicker } from "./task-model-picker.tsx";
import { tidyTime, WhenFields } from "./when-fields.tsx";

/** Where a new task was to report to when it was sent before: that tells it from all others. It outlives the page. */
export type SentTries = {
  placeOf: (agentId: string) => string | undefined;
  /** Settles when it is surely kept. */
  note: (agentId: string, place: string) => Promise<void>;
};

type ScheduledTaskManualDialogProps = {
  mode?: "create" | "edit";
  open: boolean;
  agentId: string;
  busy: boolean;
  error: string;
  /** Present where one may choose where the results are told. */
  delivery?: object | undefined;
  initialDraft?: ScheduledTaskManualDraft | undefined;
  /** Names what is filled in here among all forms about tasks. */
  form: string;
  /** In which the task's text outlives the page, as in a chat. */
  kept?: KeptText | undefined;
  /** Of the task that is changed; the device's for a new one. */
  timezone?: string | undefined;
  budget?: string | undefined;
  validate?: (draft: ScheduledTaskManualDraft) => readonly DraftField[];
  onClose: () => void;
  onSubmit: (draft: ScheduledTaskManualDraft, tries: SentTries) => unknown;
  onClearError: () => void;
};

/** A task as a form. It stays as it was filled in until the task is there. */
export function ScheduledTaskManualDialog(props: ScheduledTaskManualDialogProps) {
  const { mode = "create", open, busy, error, onClose, onSubmit, onClearError, budget, form, kept } = props;
  const { validate = validateScheduledTaskManualDraft } = props;
  const { t } = useTranslation("schedule");
  const deviceZone = useDeviceTimezone();
  const agents = useWorkspaceStore((state) => state.agents);
  const [start] = useState(() => props.initialDraft ?? createScheduledTaskManualDraft(props.agentId));
  // A new task begins with other values on another day or beside another agent, so all of them are kept.
  const [before] = useState(() => (mode === "edit" ? draftToKeep(start) : {}));
  const [left] = useState(() => changesLeftIn(form, keptDraft, before, ["prompt"]) ?? {});
  const sentIn = useRef(left.sentIn);
  const [draft, setDraft] = useState(() => {
    const { plan, sentIn: _sentIn, ...others } = left;
    const begun = { ...start, ...others, ...plan };
    return { ...begun, prompt: kept?.text || begun.prompt };
  });
  const isDirty = JSON.stringify(draft) !== JSON.stringify(start);
  const keepNow = useKeptWords(form, () =>
    isDirty ? changedFields({ ...draftToKeep(draft), sentIn: sentIn.current }, before) : undefined,
  );
  const tries: SentTries = {
    placeOf: (agentId) => sentIn.current?.[agentId],
    note: (agentId, place) => {
      sentIn.current = { ...sentIn.current, [agentId]: place };
      return keepNow();
    },
  };
  const [wrong, setWrong] = useState<readonly DraftField[]>([]);
  /** Each one leads to the first field that is wrong. */
  const [refusals, setRefusals] = useState(0);
  const [now] = useState(() => new Date());
  const fields = useRef<HTMLDivElement>(null);
  const change = (next: Partial<ScheduledTaskManualDraft>) => {
    setDraft((before) => ({ ...before, ...next }));
    if (next.prompt !== undefined) kept?.write(next.prompt);
    // What was told of other fields stays until they are right, too.
    if (wrong.length) setWrong(validate({ ...draft, ...next }).filter((field) => wrong.includes(field)));
    if (error) onClearError();
  };
  useEffect(() => {
    if (refusals) fields.current?.querySelector<HTMLElement>("[data-wrong]")?.focus();
  }, [refusals]);
  const submit = () => {
    // Who presses Enter in the field hasn't left it yet.
    const whole = { ...draft, time: tidyTime(draft.time) };
    const found = validate(whole);
    setDraft(whole);
    setWrong(found);
    if (!found.length) return onSubmit(whole, tries);
    setRefusals(refusals + 1);
    return undefined;
  };
  const isEdit = mode === "edit";
  const marked = (field: DraftField) => ({ "data-wrong": wrong.includes(field) || undefined });
  const message = (field: "name" | "agent" | "prompt") =>
    wrong.includes(field) ? t(`form.wrong.${field}`) : undefined;
  return (
    <FormDrawer
      open={open}
      title={t(isEdit ? "form.editTitle" : "form.title")}
      isDirty={isDirty}
      busy={busy}
      error={error}
      submitLabel={t(isEdit ? "form.save" : "form.create")}
      onSubmit={submit}
      onClose={onClose}
    >
      <div ref={fields} className="contents">
        <div className={cn("grid gap-3", !isEdit && "grid-cols-[minmax(0,1fr)_8rem]")}>
          <Field label={t("form.name")} error={message("name")}>
            {(control) => (
              <Input
                {...control}
                {...marked("name")}
                maxLength={300}
                value={draft.name}
                onChange={({ target }) => change({ name: target.value })}
              />
            )}
          </Field>
          {!isEdit && (
            <div className="grid content-start gap-1.5">
              <span id="task-agent" className="text-footnote font-medium">
                {t("form.agent")}
              </span>
              <ScheduleSelectField
                label={t("form.agent")}
                labelledBy="task-agent"
                variant="field"
                value={draft.agentId}
                options={agents.map(({ id, name }) => ({ key: id, label: name }))}
                onSelect={(agentId) => change({ agentId })}
              />
              {wrong.includes("agent") && (
                <p role="alert" className="text-caption text-error">
                  {message("agent")}
                </p>
              )}
            </div>
          )}
        </div>
        <Field label={t("form.prompt")} error={message("prompt")}>
          {(control) => (
            <div
              className={cn(
                fieldBox,
                "h-auto flex-col items-stretch gap-1 px-0 pt-2 pb-1.5 has-[textarea:focus-visible]:border-accent has-[textarea:focus-visible]:ring-3 has-[textarea:focus-visible]:ring-ring",
                control["aria-invalid"] && "border-error",
              )}
            >
              <textarea
                {...control}
                {...marked("prompt")}
                rows={3}
                value={draft.prompt}
                onChange={({ target }) => change({ prompt: target.value })}
                className="field-sizing-content max-h-60 min-h-15 resize-none bg-transparent px-[11px] outline-none"
              />
              <TaskModelPicker
                value={draft.model}
                onChange={(model) => change({ model })}
                className="ml-1 self-start"
              />
            </div>
          )}
        </Field>
        <WhenFields
          draft={draft}
          change={change}
          timezone={props.timezone ?? deviceZone}
          wrong={wrong}
          isEdit={isEdit}
          budget={budget}
          now={now}
        />
        {props.delivery && (
          <DeliveryField
            agentId={draft.agentId}
            chosen={draft.deliverTargets}
            onChange={(deliverTargets) => change({ deliverTargets })}
          />
        )}
      </div>
    </FormDrawer>
  );
}
