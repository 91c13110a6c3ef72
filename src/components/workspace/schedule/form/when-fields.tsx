import { cn } from "#src/components/ui/class-names.ts";
import { DateInput } from "#src/components/ui/date-input.tsx";
import { Input } from "#src/components/ui/input.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { uiLocale, useTranslation } from "#src/i18n/schedule.ts";
import { isForeignZone } from "#src/stores/schedules/device-timezone.ts";
import { plainTyped } from "#src/utils/plain-typed.ts";
import { clockText, parseClock } from "#src/utils/schedule/cron-fields.ts";
import { describeExpiryOccurrences, futureOccurrences } from "#src/utils/schedule/occurrences.ts";
import { localInstant } from "#src/utils/schedule/task-draft.ts";
import { zoneName } from "#src/utils/schedule/zones.ts";
import type { DraftField, ScheduledTaskManualDraft } from "./manual-draft.ts";
import { ScheduleSelectField } from "./schedule-select-field.tsx";

type WhenFieldsProps = {
  draft: ScheduledTaskManualDraft;
  change: (change: Partial<ScheduledTaskManualDraft>) => void;
  /** By whose clock it repeats. */
  timezone: string;
  wrong: readonly DraftField[];
  /** A task that is changed ends on a date or not at all. */
  isEdit: boolean;
  /** How often it runs, where no date tells that: it has ended, or runs too often. */
  budget: string | undefined;
  now: Date;
};

const KINDS = ["daily", "weekly", "monthly", "once"] as const;
/** Weeks begin with Monday, as the rest of the house has them. */
const WEEK = [1, 2, 3, 4, 5, 6, 0].map(String);
const MONTH = Array.from({ length: 31 }, (_, at) => String(at + 1));

/** "9", "930", "9.30", "9h", "9 pm", "오후 9시" and "９：３０" are times, too: input methods write wide signs. */
export function tidyTime(typed: string): string {
  const plain = plainTyped(typed).replaceAll(/\s+/g, " ");
  const [, before, after] = /^(?:([上下]午|午[前後]|오[전후]) ?)?(.*)$/.exec(plain) ?? [];
  const [, hour = "", minute = "0", half = ""] =
    /^(\d{1,2}?) ?(?:[:.,。h点點时時시]? ?(\d{2}))? ?(?:h|uhr|[点點时時시分분]|([ap])\.? ?m\.?)?$/i.exec(after ?? "") ??
    [];
  const isAfternoon = before ? /[下後후]/.test(before) : half.toLowerCase() === "p";
  // Noon is 12 pm, and midnight 12 am.
  const hours = hour && (before || half) && Number(hour) <= 12 ? (Number(hour) % 12) + (isAfternoon ? 12 : 0) : hour;
  const clock = parseClock(`${hours}:${minute.padStart(2, "0")}`);
  return clock ? clockText(clock) : typed;
}

type DaysProps = {
  label: string;
  days: readonly string[];
  chosen: readonly string[];
  name: (day: string) => string;
  onChange: (days: string[]) => void;
  className: string;
  isWrong: boolean;
};

const Days = ({ label, days, chosen, name, onChange, className, isWrong }: DaysProps) => (
  <div role="group" aria-label={label} className={cn("grid grid-cols-7 gap-1.5", className)}>
    {days.map((day, at) => {
      const isChosen = chosen.includes(day);
      return (
        <button
          key={day}
          type="button"
          aria-pressed={isChosen}
          data-wrong={(isWrong && at === 0) || undefined}
          className={cn(
            "h-9 cursor-pointer rounded-control border border-line-strong bg-elevated text-footnote font-medium tabular-nums transition-colors hover:bg-fill",
            isChosen && "border-brand bg-brand-soft ring-1 ring-brand ring-inset hover:bg-brand-soft",
          )}
          onClick={() => onChange(isChosen ? chosen.filter((one) => one !== day) : [...chosen, day])}
        >
          {name(day)}
        </button>
      );
    })}
  </div>
);

/** When the first run is, on the clocks by which the task is planned. */
function firstRun(draft: ScheduledTaskManualDraft, timezone: string, now: Date): string | undefined {
  const clock = parseClock(draft.time);
  if (!clock) return undefined;
  const isOnce = draft.scheduleKind === "once";
  const run = isOnce
    ? localInstant(draft.onceDate, clock)
    : futureOccurrences(draft, clock, now, timezone).next().value;
  if (!run) return undefined;
  const timeZone = isOnce ? undefined : timezone;
  return new Intl.DateTimeFormat(uiLocale(), { weekday: "long", day: "numeric", month: "long", timeZone }).format(run);
}

/** When a task runs, and until when. */
export function WhenFields({ draft, change, timezone, wrong, isEdit, budget, now }: WhenFieldsProps) {
  const { t } = useTranslation("schedule");
  const { scheduleKind } = draft;
  const isOnce = scheduleKind === "once";
  const first = firstRun(draft, timezone, now);
  const weekday = (day: string) =>
    // The fourth of January 1970 was a Sunday.
    new Intl.DateTimeFormat(uiLocale(), { weekday: "short", timeZone: "UTC" }).format((3 + Number(day)) * 86_400_000);
  const clock = parseClock(draft.time);
  const runs =
    draft.hasExpiryDate && clock ? describeExpiryOccurrences(draft, clock, draft.expiryDate, now, timezone) : undefined;
  const isAsBefore = budget !== undefined && !draft.isEndless;
  const until = draft.hasExpiryDate
    ? "date"
    : draft.repeatMode === "limited"
      ? "times"
      : isAsBefore
        ? "asBefore"
        : "forever";
  const isWrong = (...fields: DraftField[]) => fields.some((field) => wrong.includes(field)) || undefined;
  const told = (...fields: Exclude<DraftField, "oncePast">[]) =>
    fields
      .filter((field) => isWrong(field))
      .map((field) => t(`form.wrong.${field}`))
      .join(" ");
  const timeError = isWrong("oncePast") ? t("errors.scheduleInPast") : told("onceDate", "time");
  const dayError = told("weekdays", "monthDays");
  const isEndWrong = isWrong("expiryDate", "expiryPast", "expiryBeforeFirstRun", "expiryTooMany");
  const endError = told("expiryDate", "expiryPast", "expiryBeforeFirstRun", "expiryTooMany", "repeatTimes");
  return (
    <>
      <fieldset className="grid gap-2.5">
        <legend className="mb-1.5 text-footnote font-medium">{t("form.when")}</legend>
        <SegmentedControl
          value={scheduleKind}
          selectionRole="radio"
          ariaLabel={t("form.when")}
          className="w-full"
          options={KINDS.map((value) => ({ value, label: t(`form.kind.${value}`), className: "px-1" }))}
          onChange={(kind) => change({ scheduleKind: kind })}
        />
        {scheduleKind === "weekly" && (
          <Days
            label={t("form.weekdays")}
            days={WEEK}
            chosen={draft.weekdays}
            name={weekday}
            onChange={(weekdays) => change({ weekdays })}
            className=""
            isWrong={isWrong("weekdays") ?? false}
          />
        )}
        {scheduleKind === "monthly" && (
          <Days
            label={t("form.monthDays")}
            days={MONTH}
            chosen={draft.monthDays}
            name={(day) => day}
            onChange={(monthDays) => change({ monthDays })}
            className="gap-1 [&>button]:h-8"
            isWrong={isWrong("monthDays") ?? false}
          />
        )}
        {scheduleKind === "monthly" && draft.monthDays.some((day) => Number(day) > 28) && (
          <p className="text-caption text-tertiary">{t("form.shortMonths")}</p>
        )}
        {dayError && (
          <p role="alert" className="text-caption text-error">
            {dayError}
          </p>
        )}
        <div className="flex flex-wrap items-center gap-3">
          {isOnce && (
            <DateInput
              aria-label={t("form.date")}
              aria-invalid={isWrong("onceDate", "oncePast")}
              data-wrong={isWrong("onceDate", "oncePast")}
              value={draft.onceDate}
              onChange={({ target }) => change({ onceDate: target.value })}
              className="w-40"
            />
          )}
          <Input
            aria-label={t("form.time")}
            aria-invalid={isWrong("time")}
            data-wrong={isWrong("time")}
            inputMode="numeric"
            value={draft.time}
            onChange={({ target }) => change({ time: target.value })}
            onBlur={({ target }) => change({ time: tidyTime(target.value) })}
            className="w-21 tabular-nums"
          />
          {first && !isOnce && <p className="text-footnote text-tertiary">{t("form.first", { day: first })}</p>}
        </div>
        {timeError && (
          <p role="alert" className="text-caption text-error">
            {timeError}
          </p>
        )}
        {isForeignZone(timezone) && (
          <p className="text-caption text-tertiary">
            {isOnce ? t("form.computerTime") : t("form.zoneTime", { zone: zoneName(timezone) })}
          </p>
        )}
      </fieldset>
      {!isOnce && (
        <fieldset className="grid gap-1.5">
          <legend id="task-until" className="mb-1.5 text-footnote font-medium">
            {t("form.until")}
          </legend>
          <div className="flex flex-wrap items-center gap-3">
            <ScheduleSelectField
              label={t("form.until")}
              labelledBy="task-until"
              variant="field"
              value={until}
              options={[
                ...(budget === undefined ? [] : [{ key: "asBefore", label: t("form.end.asBefore") }]),
                { key: "forever", label: t("form.end.forever") },
                { key: "date", label: t("form.end.date") },
                ...(isEdit ? [] : [{ key: "times", label: t("form.end.times") }]),
              ]}
              onSelect={(key) =>
                change({
                  hasExpiryDate: key === "date",
                  repeatMode: key === "times" ? "limited" : "forever",
                  isEndless: (budget !== undefined && key === "forever") || undefined,
                })
              }
              className="w-40"
            />
            {until === "date" && (
              <DateInput
                aria-label={t("form.lastDay")}
                aria-invalid={isEndWrong}
                data-wrong={isEndWrong}
                value={draft.expiryDate}
                onChange={({ target }) => change({ expiryDate: target.value })}
                className="w-40"
              />
            )}
            {until === "times" && (
              <Input
                aria-label={t("form.end.times")}
                aria-invalid={isWrong("repeatTimes")}
                data-wrong={isWrong("repeatTimes")}
                inputMode="numeric"
                value={draft.repeatTimes}
                onChange={({ target }) => change({ repeatTimes: target.value })}
                className="w-21 tabular-nums"
              />
            )}
            {runs?.kind === "ok" && (
              <p className="text-footnote text-tertiary">{t("form.runs", { count: runs.count })}</p>
            )}
            {until === "asBefore" && <p className="text-footnote text-tertiary">{budget}</p>}
          </div>
          {endError && (
            <p role="alert" className="text-caption text-error">
              {endError}
            </p>
          )}
        </fieldset>
      )}
    </>
  );
}
