import { type KeyboardEvent, useEffect, useEffectEvent } from "react";
import { TryAgain } from "#src/components/ui/try-again.tsx";
import { uiLocale, useTranslation } from "#src/i18n/credits.ts";
import type { UsageDay } from "#src/services/billing/index.ts";
import { formatCredits } from "#src/utils/credits/format.ts";
import { niceTicks } from "#src/services/billing/usage-calendar.ts";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
import { useUsagePan } from "./use-usage-pan.ts";

const COLUMNS = { days: 7, months: 6 };

type UsageBarsProps = {
  /** The oldest first. */
  bars: readonly UsageDay[];
  unit: "days" | "months";
  /** What came before them couldn't be read. */
  failed: boolean;
  /** Somebody comes near the oldest bar. */
  onNearStart: () => void;
};

/**
 * Bars through which one goes back by dragging, scrolling or with the keys. The newest stands first in the document, so that
 * the view begins there and stays where it is when older ones come.
 */
export function UsageBars({ bars, unit, failed, onNearStart }: UsageBarsProps) {
  const { t } = useTranslation("credits");
  const { view, by, handlers } = useUsagePan<HTMLUListElement>(COLUMNS[unit]);
  const ticks = niceTicks(Math.max(0, ...bars.map(({ total }) => total)));
  const top = ticks.at(-1) || 1;
  const isMonths = unit === "months";
  const short = new Intl.DateTimeFormat(uiLocale(), {
    timeZone: "UTC",
    ...(isMonths ? { month: "short", year: "2-digit" } : { weekday: "short", day: "numeric", month: "numeric" }),
  });
  const long = new Intl.DateTimeFormat(uiLocale(), {
    timeZone: "UTC",
    ...(isMonths ? { month: "long", year: "numeric" } : { dateStyle: "full" }),
  });

  const look = () => {
    const box = view.current;
    if (!box || box.clientWidth === 0) return;
    const left = box.scrollWidth - box.clientWidth + box.scrollLeft;
    // Two views ahead, so that it is there before anybody is.
    if (!failed && left < 2 * box.clientWidth) onNearStart();
  };
  const lookAtFirst = useEffectEvent(look);
  useEffect(() => lookAtFirst());

  const onKeyDown = (event: KeyboardEvent<HTMLUListElement>) => {
    const steps = { ArrowLeft: -1, ArrowRight: 1, PageUp: -COLUMNS[unit], PageDown: COLUMNS[unit] }[event.key];
    const end = { Home: -bars.length, End: bars.length }[event.key];
    if (steps === undefined && end === undefined) return;
    event.preventDefault();
    by(steps ?? end ?? 0, !prefersReducedMotion());
  };
  return (
    <div className="relative">
      <div aria-hidden className="pointer-events-none absolute inset-x-0 top-5 h-30">
        {ticks.map((tick) => (
          <div
            key={tick}
            className="absolute inset-x-0 border-t border-line text-caption text-tertiary tabular-nums"
            style={{ bottom: `${(tick / top) * 100}%` }}
          >
            <span className="absolute right-0 bottom-0">{tick > 0 && formatCredits(tick)}</span>
          </div>
        ))}
      </div>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- it scrolls, also by keys */}
      <ul
        ref={view}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls, also by keys
        tabIndex={0}
        aria-label={t(isMonths ? "usage.titleMonths" : "usage.title")}
        className="relative mr-10 flex cursor-grab snap-x snap-mandatory flex-row-reverse overflow-x-auto overscroll-x-contain rounded-chip pt-5 select-none [scrollbar-width:none] data-dragging:cursor-grabbing data-dragging:snap-none"
        onScroll={look}
        onKeyDown={onKeyDown}
        {...handlers}
      >
        {bars.toReversed().map(({ date, total }) => (
          <li
            key={date}
            data-day={date}
            className="flex shrink-0 snap-end flex-col items-center"
            style={{ width: `${100 / COLUMNS[unit]}%` }}
          >
            <div className="flex h-30 w-full flex-col items-center justify-end">
              <span className="text-caption text-secondary tabular-nums">{total > 0 && formatCredits(total)}</span>
              <span
                aria-hidden
                className="w-7 shrink-0 rounded-t-[2px] bg-mark"
                style={{ height: total > 0 ? `max(2px, ${(total / top) * 100}%)` : 0 }}
              />
            </div>
            <time
              dateTime={date}
              aria-label={long.format(Date.parse(date))}
              className="mt-1.5 text-caption text-tertiary"
            >
              {short.format(Date.parse(date))}
            </time>
            {total <= 0 && <span className="sr-only">{t("usage.none")}</span>}
          </li>
        ))}
      </ul>
      {failed && <TryAgain text={t("usage.earlierFailed")} onRetry={onNearStart} className="mt-2" />}
    </div>
  );
}
