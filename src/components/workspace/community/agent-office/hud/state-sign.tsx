import { CircleQuestionMark, TriangleAlert } from "lucide-react";
import { type OfficeAgent, statesAtWork } from "../domain/office-agent.ts";

/** At the end of an agent's row: whether it asks, has failed or is at work. The words beside it say the same. */
export function OfficeStateSign({ state }: Pick<OfficeAgent, "state">) {
  if (state === "clarify") return <CircleQuestionMark aria-hidden className="size-3.5 shrink-0 text-accent" />;
  if (state === "error") return <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-error" />;
  return statesAtWork.has(state) && <span className="size-1.5 shrink-0 rounded-[1.5px] bg-lamp motion-blink" />;
}
