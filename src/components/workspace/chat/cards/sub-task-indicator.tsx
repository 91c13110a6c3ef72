import { useTranslation } from "#src/i18n/chat.ts";
import type { SubTask } from "./card-data.ts";
import { StepList, type StepState } from "./step-list.tsx";

const STATES: Partial<Record<string, { state: StepState; word: "queued" | "inProgress" | "done" | "failed" }>> = {
  queued: { state: "open", word: "queued" },
  running: { state: "current", word: "inProgress" },
  succeeded: { state: "done", word: "done" },
  failed: { state: "failed", word: "failed" },
};

/** The parts that a task was split into. */
export function SubTaskIndicator({ subTasks }: { subTasks: readonly SubTask[] }) {
  const { t } = useTranslation("chat");
  return (
    <StepList
      className="w-full max-w-[420px] px-(--column-inset) text-small text-secondary"
      steps={subTasks.map(({ id: key, label: text, status, errorReason }) => {
        const { state, word } = (Object.hasOwn(STATES, status) && STATES[status]) || {};
        const note = state === "failed" ? errorReason : undefined;
        return { key, text, state, note, word: word && t(`subTask.${word}`) };
      })}
    />
  );
}
