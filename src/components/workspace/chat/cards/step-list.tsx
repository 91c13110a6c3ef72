import { Check, CircleDashed, CircleX } from "lucide-react";
import type { Key, ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";

/** "halted" was at work when its whole ended or paused; "left" won't be done, as the whole was stopped. */
export type StepState = "done" | "current" | "halted" | "open" | "left" | "dropped" | "failed";

const WORDS = {
  done: "todoList.done",
  current: "todoList.current",
  halted: "todoList.open",
  open: "todoList.open",
  left: "todoList.dropped",
  dropped: "todoList.dropped",
  failed: "subTask.failed",
} as const;
const ICONS = { done: Check, halted: CircleDashed, left: CircleX, dropped: CircleX, failed: CircleX };

type StepMarkProps = { state: StepState; /** Other words beside it say the same. */ isHidden?: boolean };

/** Everywhere a tick is done, a lamp is at work and a grey tile is still to come. */
export function StepMark({ state, isHidden = false }: StepMarkProps) {
  const { t } = useTranslation("chat");
  const spoken = isHidden ? { "aria-hidden": true } : { role: "img", "aria-label": t(WORDS[state]) };
  if (state === "current" || state === "open")
    return (
      <span
        {...spoken}
        className={cn("size-1.5 rounded-[1.5px]", state === "current" ? "motion-blink bg-lamp" : "bg-fill-active")}
      />
    );
  const Icon = ICONS[state];
  const look = state === "done" ? "size-4" : state === "failed" ? "size-3.5 text-error" : "size-3.5 text-rest";
  return <Icon {...spoken} strokeWidth={1.75} className={look} />;
}

/** The mark at the beginning of a line, in the middle of its words' height. */
export const StepMarkBox = ({ children }: { children?: ReactNode }) => (
  <span data-todo-status-icon="" className="grid h-5 w-4 shrink-0 place-items-center">
    {children}
  </span>
);

export type Step = {
  key: Key;
  text: string;
  /** Without one nothing is known of it. */
  state: StepState | undefined;
  /** Says at its end how far it is. */
  word?: string | undefined;
  note?: string | undefined;
};

const LINES: Partial<Record<StepState, string>> = {
  current: "font-medium text-primary",
  done: "text-tertiary",
  left: "text-tertiary",
  dropped: "text-tertiary line-through",
  failed: "text-error",
};

/** What there is to do, step by step: the agent's own list, work in the background, the parts of its helpers. */
export function StepList({ steps, id, className }: { steps: readonly Step[]; id?: string; className?: string }) {
  return (
    <ul id={id} className={cn("grid grid-cols-1 gap-1.5", className)}>
      {steps.map(({ key, text, state, word, note }) => (
        <li key={key} className={cn("flex items-start gap-2.5", state && LINES[state])}>
          <StepMarkBox>{state && <StepMark state={state} isHidden={word !== undefined} />}</StepMarkBox>
          <span className="min-w-0 flex-1 wrap-anywhere">
            {text}
            {note && <span className="block text-caption font-normal text-tertiary">{note}</span>}
          </span>
          {word && <span className="shrink-0 text-caption leading-5 font-normal">{word}</span>}
        </li>
      ))}
    </ul>
  );
}
