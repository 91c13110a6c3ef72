import { t } from "#src/i18n/apps.ts";
import type { AppTask } from "#src/services/apps/beside/tasks.ts";
import { formatScheduleString } from "#src/utils/schedule/schedule-text.ts";
import { formatInstantInZone } from "#src/utils/schedule/zones.ts";

export type TriggerKind = "schedule" | "event" | "manual" | "unknown";
export const triggerKindOf = ({ trigger }: Pick<AppTask, "trigger">): TriggerKind =>
  trigger === "schedule" || trigger === "event" || trigger === "manual" ? trigger : "unknown";

const INTERVAL = /^(\d+)\s*(m|h|d)[a-z]*$/i;

/** "1d", "30 minutes" or a cron rule, in the words of the schedules' own page. */
export function formatTaskSchedule({ schedule, next_run_at, timezone }: AppTask): string {
  const text = schedule.trim();
  const [, amount, unit = ""] = INTERVAL.exec(text) ?? [];
  const count = Number(amount);
  if (unit.toLowerCase() === "d")
    return count === 1 ? t("apps:tasks.trigger.everyDay") : t("apps:tasks.trigger.everyDays", { n: count });
  const options = {
    ...(next_run_at && { nextRunAt: next_run_at }),
    ...(timezone && { timezone, displayTimezone: timezone }),
  };
  return formatScheduleString(amount ? `every ${count}${unit.toLowerCase()}` : text, options);
}

const EVENTS = ["file_added", "file_changed", "file_removed", "message", "data_changed"] as const;

/** Empty when it says no more than that something happens. */
function eventText({ event }: AppTask): string {
  const word = event.trim();
  const known = EVENTS.find((one) => one === word);
  if (known) return t(`apps:tasks.event.${known}`);
  return word === "event" ? "" : word;
}

/** What begins a task. What isn't known is named as the device names it, never left out. */
export function describeTaskTrigger(task: AppTask): string {
  const parts: string[] = [];
  switch (triggerKindOf(task)) {
    case "event":
      parts.push(t("apps:tasks.trigger.event"), eventText(task));
      if (task.event_path.trim()) parts.push(t("apps:tasks.trigger.eventPath", { path: task.event_path.trim() }));
      break;
    case "manual":
      parts.push(t("apps:tasks.trigger.manual"));
      break;
    case "schedule": {
      const when = formatTaskSchedule(task) || task.schedule || "—";
      parts.push(t("apps:tasks.trigger.schedule"), task.timezone ? `${when} (${task.timezone})` : when);
      break;
    }
    default:
      parts.push(t("apps:tasks.trigger.unknown"), task.trigger.trim());
  }
  return parts.filter(Boolean).join(" · ");
}

const MACHINE_NAME = /^[a-z0-9]+(?:[_.:-][a-z0-9]+)+$/;

/** A name that only a program would give isn't shown where a better one can be made. */
export function taskDisplayName(task: AppTask): string {
  const name = task.name.trim();
  if (task.executor !== "app") return task.name;
  if (name && name !== task.spec_id && !MACHINE_NAME.test(name)) return name;
  const kind = triggerKindOf(task);
  const made =
    kind === "event" ? eventText(task) : kind === "schedule" ? formatTaskSchedule(task) || task.schedule.trim() : "";
  return made || name || task.spec_id;
}

/** On a 24-hour clock in the task's own zone. */
export function runTime(at: string, timezone: string): string {
  const time = Date.parse(at);
  return Number.isNaN(time) ? "—" : formatInstantInZone(time, timezone || undefined, { seconds: true });
}
