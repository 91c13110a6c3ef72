import { Ban, Circle, CircleCheck, CircleX, LoaderCircle } from "lucide-react";
import { useTranslation } from "#src/i18n/chat.ts";
import { isDelegationTaskTerminal } from "#src/stores/chat/converters/delegation.ts";
import { outcomeOf } from "./outcomes.ts";

const shape = "size-4 shrink-0";
const quiet = `${shape} text-rest`;

/** How a task ended. */
export function RowIcon({ status }: { status: string | undefined }) {
  const outcome = outcomeOf(status);
  if (outcome === "failed") return <CircleX aria-hidden strokeWidth={1.75} className={`${shape} text-error`} />;
  if (outcome === "cancelled") return <Ban aria-hidden strokeWidth={1.75} className={quiet} />;
  return <CircleCheck aria-hidden strokeWidth={1.75} className={quiet} />;
}

/** How far a task is. */
export function StatusIcon({ task: { status } }: { task: { status?: string } }) {
  if (isDelegationTaskTerminal(status)) return <RowIcon status={status} />;
  if (status !== "running") return <Circle aria-hidden strokeWidth={1.75} className={quiet} />;
  return <LoaderCircle aria-hidden strokeWidth={1.75} className={`${quiet} motion-turn`} />;
}

type StatusWordProps = { status: string | undefined; isOver?: boolean };

/** What the icon of a task shows, for who can't see it. */
export function StatusWord({ status, isOver = isDelegationTaskTerminal(status) }: StatusWordProps) {
  const { t } = useTranslation("chat");
  const word = isOver ? t(`delegation.ended.${outcomeOf(status)}`) : undefined;
  return <span className="sr-only">{word ?? t(status === "running" ? "delegation.running" : "subTask.queued")}</span>;
}
