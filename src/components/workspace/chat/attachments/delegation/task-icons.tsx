import { useTranslation } from "#src/i18n/chat.ts";
import { isDelegationTaskTerminal } from "#src/utils/chat/converters/delegation.ts";
import { StepMark, StepMarkBox, type StepState } from "../../cards/step-list.tsx";
import { outcomeOf, type TaskOutcome } from "./outcomes.ts";

const ENDS: Record<TaskOutcome, StepState> = { completed: "done", cancelled: "dropped", failed: "failed" };

/** How a task ended. */
export const RowIcon = ({ status }: { status: string | undefined }) => <Mark state={ENDS[outcomeOf(status)]} />;

/** How far a task is. */
export function StatusIcon({ task: { status } }: { task: { status?: string } }) {
  if (isDelegationTaskTerminal(status)) return <RowIcon status={status} />;
  return <Mark state={status === "running" ? "current" : "open"} />;
}

const Mark = ({ state }: { state: StepState }) => (
  <StepMarkBox>
    <StepMark state={state} isHidden />
  </StepMarkBox>
);

type StatusWordProps = { status: string | undefined; isOver?: boolean };

/** What the icon of a task shows, for who can't see it. */
export function StatusWord({ status, isOver = isDelegationTaskTerminal(status) }: StatusWordProps) {
  const { t } = useTranslation("chat");
  const word = isOver ? t(`delegation.ended.${outcomeOf(status)}`) : undefined;
  return <span className="sr-only">{word ?? t(status === "running" ? "delegation.running" : "subTask.queued")}</span>;
}
