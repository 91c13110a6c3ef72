import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { TryAgain } from "#src/components/ui/try-again.tsx";
import { uiLocale, useTranslation } from "#src/i18n/credits.ts";
import { sumCredits, type UsageDay } from "#src/services/billing/index.ts";
import { formatCredits } from "#src/utils/credits/format.ts";
import { monthsOf } from "#src/services/billing/usage-calendar.ts";
import { UsageBars } from "./usage-bars.tsx";
import { useCreditUsage } from "./use-usage.ts";

type View = "year" | "months" | "days";

/** What was used, as one tile for each day of the year, or as bars. */
export function UsageHistoryContent() {
  const { t } = useTranslation("credits");
  const [view, setView] = useState<View>("year");
  const { data, failed, loading, reload, earlier } = useCreditUsage();
  const days = data?.days;
  return (
    <section>
      <div className="mb-2 flex items-center justify-between gap-4">
        <h3 className="text-footnote font-medium text-tertiary">
          {t(view === "months" ? "usage.titleMonths" : "usage.title")}
        </h3>
        <SegmentedControl
          selectionRole="radio"
          ariaLabel={t("usage.view")}
          value={view}
          options={(["year", "months", "days"] as const).map((value) => ({ value, label: t(`usage.${value}`) }))}
          onChange={setView}
          className="-mr-4"
        />
      </div>
      {failed && <TryAgain text={t("usage.failed")} busy={loading} onRetry={() => void reload()} className="mb-2" />}
      {!days && !failed && <Skeleton className="h-26" />}
      {days &&
        (view === "year" ? (
          <UsageTiles days={days} />
        ) : (
          <UsageBars
            key={view}
            bars={
              view === "days" ? [...earlier.days, ...days] : monthsOf([...earlier.days, ...days], earlier.isComplete)
            }
            unit={view}
            failed={earlier.failed}
            onNearStart={earlier.load}
          />
        ))}
    </section>
  );
}

const shades = ["bg-fill", "bg-mark/25", "bg-mark/50", "bg-mark/75", "bg-mark"];
/** Weeks that go where there is little room. */
const OLDEST_WEEKS = 5;
/** So many fit on a phone. */
const WEEKS_OF_PHONE = 22;

function UsageTiles({ days }: { days: readonly UsageDay[] }) {
  const { t } = useTranslation("credits");
  const dateFormat = new Intl.DateTimeFormat(uiLocale(), { dateStyle: "long", timeZone: "UTC" });
  const monthFormat = new Intl.DateTimeFormat(uiLocale(), { month: "short", timeZone: "UTC" });
  const used = days.flatMap(({ total }) => (total > 0 ? [total] : [])).toSorted((one, other) => one - other);
  // As many days in each shade, so that one busy day doesn't make all others pale.
  const limits = [0.25, 0.5, 0.75].map((part) => used[Math.floor(used.length * part)] ?? 0);
  const shadeOf = (total: number) => (total <= 0 ? 0 : 1 + limits.filter((limit) => total >= limit).length);
  const weeks = Array.from({ length: Math.ceil(days.length / 7) }, (_, week) => days.slice(week * 7, week * 7 + 7));
  const total = sumCredits(days.map((day) => day.total));
  const inAll = t("usage.credits", { count: total, amount: formatCredits(total) });
  return (
    <div role="img" aria-label={t("usage.total", { amount: inAll })}>
      <div className="flex justify-between">
        {weeks.map((week, at) => {
          const first = week.find(({ date }) => date.endsWith("-01"));
          return (
            <div
              key={week[0]!.date}
              className={cn(
                "w-[9px]",
                at < OLDEST_WEEKS && "max-[1150px]:hidden",
                at < weeks.length - WEEKS_OF_PHONE && "max-[600px]:hidden",
              )}
            >
              <div className="grid gap-[3px]">
                {week.map((day) => {
                  const amount =
                    day.total > 0
                      ? t("usage.credits", { count: day.total, amount: formatCredits(day.total) })
                      : t("usage.none");
                  return (
                    <i
                      key={day.date}
                      role="img"
                      data-global-tooltip-target=""
                      aria-label={t("usage.of", { date: dateFormat.format(Date.parse(day.date)), amount })}
                      data-day={day.date}
                      className={cn("size-[9px] rounded-[2px]", shades[shadeOf(day.total)])}
                    />
                  );
                })}
              </div>
              <div className="mt-1.5 h-4 w-0 text-caption whitespace-nowrap text-tertiary">
                {first && at < weeks.length - 2 && monthFormat.format(Date.parse(first.date))}
              </div>
            </div>
          );
        })}
      </div>
    </div>
  );
}
