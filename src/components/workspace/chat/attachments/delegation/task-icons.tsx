import { Ban, Circle, CircleCheck, CircleX, LoaderCircle } from "lucide-react";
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
