import { CircleQuestionMark, TriangleAlert } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { statesAtWork } from "../domain/office-agent.ts";
import type { OfficeStanding } from "./standings.ts";

/** At the end of an agent's row: whether it asks, has failed or is at work. The words beside it say the same. */
export function OfficeStateSign({ state }: Pick<OfficeStanding, "state">) {
  if (state === "clarify") return <CircleQuestionMark aria-hidden className="size-3.5 shrink-0 text-accent" />;
  if (state === "error") return <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-error" />;
  return statesAtWork.has(state) && <span className="size-1.5 shrink-0 rounded-[1.5px] bg-lamp motion-blink" />;
}

/** What an agent is at, or has for the user. */
export const OfficeStandingText = ({ state, text, isNews }: Omit<OfficeStanding, "agent">) => (
  <span
    dir="auto"
    className={cn(
      "block min-w-0 flex-1 truncate text-footnote",
      state === "error" ? "font-medium text-error" : isNews ? "font-medium text-primary" : "text-tertiary",
    )}
  >
    {text}
  </span>
);
