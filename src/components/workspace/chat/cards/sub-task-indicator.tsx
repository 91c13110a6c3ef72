import { Check, Clock, LoaderCircle, type LucideIcon, X } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { SubTask } from "./card-data.ts";

const STATES: Record<
  string,
  { icon: LucideIcon; word: "queued" | "inProgress" | "done" | "failed"; row: string; wordColor?: string }
> = {
  queued: { icon: Clock, word: "queued", row: "opacity-60" },
  running: { icon: LoaderCircle, word: "inProgress", row: "text-primary" },
  succeeded: { icon: Check, word: "done", row: "text-tertiary", wordColor: "text-success" },
  failed: { icon: X, word: "failed", row: "text-error" },
};

/** The parts that a task was split into. */
export function SubTaskIndicator({ subTasks }: { subTasks: readonly SubTask[] }) {
  const { t } = useTranslation("chat");
  return (
    <ul className="grid w-full max-w-[420px] grid-cols-1 gap-1.5 px-(--column-inset) text-small wrap-anywhere text-secondary">
      {subTasks.map(({ id, label, status, errorReason }) => {
        const state = Object.hasOwn(STATES, status) ? STATES[status] : undefined;
        const Icon = state?.icon;
        return (
          <li key={id} className={cn("min-w-0", state?.row)}>
            <span className="flex items-center gap-2.5">
              {Icon && (
                <Icon
                  aria-hidden
                  strokeWidth={1.75}
                  className={cn("size-4 shrink-0", status === "running" && "motion-turn")}
                />
              )}
              <span className="min-w-0 flex-1 truncate" title={label}>
                {label}
              </span>
              {state && (
                <span className={cn("shrink-0 text-caption", state.wordColor)}>{t(`subTask.${state.word}`)}</span>
              )}
            </span>
            {status === "failed" && errorReason && <p className="ml-6.5 text-caption text-tertiary">{errorReason}</p>}
          </li>
        );
      })}
    </ul>
  );
}
