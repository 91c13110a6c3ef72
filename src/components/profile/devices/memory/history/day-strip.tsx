import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { dayText } from "#src/stores/portable-memory/read-pages.ts";
import { longDay, shortDay } from "./times.ts";

type Props = { days: readonly string[]; chosen: string; onChoose: (day: string) => void };

/** Days with notes, the newest first. */
export function DayStrip({ days, chosen, onChoose }: Props) {
  const { t } = useTranslation("memory");
  const [today] = useState(() => dayText(new Date()));
  return (
    <div role="group" aria-label={t("history.days")} className="-mx-5 flex gap-1.5 overflow-x-auto px-1 py-1">
      {days.map((day) => {
        const { weekday, date } = shortDay(day);
        return (
          <button
            key={day}
            type="button"
            aria-label={longDay(day)}
            aria-pressed={day === chosen}
            className={cn(
              "flex h-12 w-[74px] shrink-0 cursor-pointer flex-col items-center justify-center rounded-control border border-line-strong text-caption text-secondary transition-colors hover:bg-fill",
              day === chosen && "border-accent bg-selected text-primary",
            )}
            onClick={() => onChoose(day)}
          >
            <span>{day === today ? t("history.today") : weekday}</span>
            <span className="text-small font-medium text-primary tabular-nums">{date}</span>
          </button>
        );
      })}
    </div>
  );
}
