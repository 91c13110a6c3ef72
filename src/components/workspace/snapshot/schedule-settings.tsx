import { type ReactNode, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { SegmentedControl } from "#src/components/ui/segmented-control.tsx";
import { Select } from "#src/components/ui/select.tsx";
import { uiLocale, useTranslation } from "#src/i18n/snapshot.ts";
import type { SnapshotApi } from "#src/services/local-server/domains/snapshots.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { useSnapshotStore } from "#src/stores/snapshots/store.ts";
import {
  parseSchedulePayload,
  SCHEDULE_INTERVALS,
  SCHEDULE_MODES,
  type ScheduleForm,
  serializeSchedulePayload,
  toggledWeekday,
  WEEKDAY_VALUES,
} from "#src/utils/device-files/snapshot-schedule.ts";

const twoDigits = (_: unknown, at: number) => String(at).padStart(2, "0");
const HOURS = Array.from({ length: 24 }, twoDigits);
const MINUTES = Array.from({ length: 60 }, twoDigits);
const DAYS = Array.from({ length: 31 }, (_, at) => String(at + 1));
const plain = (values: readonly string[]) => values.map((value) => ({ value, label: value }));

const weekdayName = (day: number, weekday: "short" | "long") =>
  // The fourth of January 1970 was a Sunday.
  new Intl.DateTimeFormat(uiLocale(), { weekday, timeZone: "UTC" }).format((3 + day) * 86_400_000);

/** When the device takes snapshots by itself, in a few words. */
export function useScheduleText(): string {
  const { t } = useTranslation("snapshot");
  const config = useSnapshotStore((state) => state.config);
  if (!config) return "";
  const { mode, interval } = parseSchedulePayload(config.mode, config.schedulePayload);
  return mode === "daily" ? t(`scheduleInterval.${interval}`) : t(`scheduleMode.${mode}`);
}

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex min-h-13 flex-wrap items-center gap-x-6 gap-y-2 border-b border-line py-2.5 last:border-none">
    <span className="text-small text-secondary">{label}</span>
    <div className="ml-auto flex items-center gap-2">{children}</div>
  </div>
);

type ScheduleSettingsProps = { api: SnapshotApi; onClose: () => void };

export function ScheduleSettings({ api, onClose }: ScheduleSettingsProps) {
  const { t } = useTranslation("snapshot");
  const { config, loadConfig } = useSnapshotStore();
  const [form, setForm] = useState(() => parseSchedulePayload(config?.mode ?? "daily", config?.schedulePayload));
  const [isBusy, setBusy] = useState(false);
  const change = (next: Partial<ScheduleForm>) => setForm({ ...form, ...next });
  const [hour = "00", minute = "00"] = form.time.split(":");
  const save = async () => {
    setBusy(true);
    try {
      await api.setSchedule(form.mode, serializeSchedulePayload(form));
      await loadConfig(api);
      onClose();
    } catch (cause) {
      notify.error(changeFailureText(cause, t("scheduleSaveFailed")), { cause });
      setBusy(false);
    }
  };
  return (
    <Modal
      open
      onClose={onClose}
      title={t("autoPlan")}
      footer={
        <>
          <Button variant="outline" onClick={onClose}>
            {t("cancel")}
          </Button>
          <Button busy={isBusy} onClick={() => void save()}>
            {t("save")}
          </Button>
        </>
      }
    >
      <Row label={t("runMode")}>
        <SegmentedControl
          value={form.mode}
          selectionRole="radio"
          ariaLabel={t("runMode")}
          options={SCHEDULE_MODES.map((value) => ({ value, label: t(`scheduleMode.${value}`) }))}
          onChange={(mode) => change({ mode })}
        />
      </Row>
      {form.mode === "weekly" && (
        <Row label={t("runDays")}>
          {WEEKDAY_VALUES.map((day) => (
            <button
              key={day}
              type="button"
              aria-label={weekdayName(day, "long")}
              aria-pressed={form.weekdays.includes(day)}
              className={cn(
                "h-8 min-w-10 cursor-pointer rounded-control border border-line-strong bg-elevated px-1 text-footnote font-medium hover:bg-fill",
                form.weekdays.includes(day) && "border-brand bg-brand-soft hover:bg-brand-soft",
              )}
              onClick={() => change({ weekdays: toggledWeekday(form.weekdays, day) })}
            >
              {weekdayName(day, "short")}
            </button>
          ))}
        </Row>
      )}
      {form.mode === "monthly" ? (
        <Row label={t("monthlyDay")}>
          <Select
            value={String(form.monthlyDay)}
            ariaLabel={t("monthlyDay")}
            options={plain(DAYS)}
            onChange={(day) => change({ monthlyDay: Number(day) })}
          />
        </Row>
      ) : (
        <Row label={t("runFrequency")}>
          <Select
            value={form.interval}
            ariaLabel={t("runFrequency")}
            options={SCHEDULE_INTERVALS.map((value) => ({ value, label: t(`scheduleInterval.${value}`) }))}
            onChange={(interval) => change({ interval })}
            className="min-w-40"
          />
        </Row>
      )}
      <Row label={t(form.interval === "once" || form.mode === "monthly" ? "runTime" : "firstRunTime")}>
        <Select
          value={hour}
          ariaLabel={t("hour")}
          options={plain(HOURS)}
          onChange={(next) => change({ time: `${next}:${minute}` })}
        />
        <span aria-hidden>:</span>
        <Select
          value={minute}
          ariaLabel={t("minute")}
          options={plain(MINUTES)}
          onChange={(next) => change({ time: `${hour}:${next}` })}
        />
      </Row>
    </Modal>
  );
}
