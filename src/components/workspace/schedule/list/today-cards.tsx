import { CalendarClock } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { Tag } from "#src/components/ui/tag.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";
import { deriveStatus, isJobOn, type OrvellJob, orvellJobScopedKey } from "#src/utils/schedule/job.ts";
import { formatInstantInZone } from "#src/utils/schedule/zones.ts";
import { agentOf } from "../use-task-actions.ts";

export type TodayItem = { time: string; task: OrvellJob };

/** What still runs today, on the clocks of a zone. */
export function todayItems(tasks: readonly OrvellJob[], timezone: string, now: number): TodayItem[] {
  const today = formatInstantInZone(now, timezone).slice(0, 10);
  return tasks
    .flatMap((task) => {
      const next = Date.parse(task.next_run_at ?? "");
      if (!isJobOn(task) || Number.isNaN(next)) return [];
      const [day, time = ""] = formatInstantInZone(next, timezone).split(" ");
      return day === today ? [{ time, task }] : [];
    })
    .toSorted((one, other) => one.time.localeCompare(other.time));
}

type TodayCardListProps = {
  items: readonly TodayItem[];
  agentName: (agentId: string) => string;
  openKey: string | undefined;
  onSelect: (task: OrvellJob) => void;
};

export function TodayCardList({ items, agentName, openKey, onSelect }: TodayCardListProps) {
  const { t } = useTranslation("schedule");
  if (!items.length) return <EmptyState icon={CalendarClock} title={t("todayEmpty")} />;
  return (
    <div className="grid gap-1.5">
      {items.map(({ time, task }) => (
        <TodayRunCard
          key={orvellJobScopedKey(task)}
          time={time}
          task={task}
          agentName={agentName(agentOf(task))}
          selected={orvellJobScopedKey(task) === openKey}
          onClick={() => onSelect(task)}
        />
      ))}
    </div>
  );
}

type TodayRunCardProps = TodayItem & { agentName: string; selected: boolean; onClick: () => void };

function TodayRunCard({ time, task, agentName, selected, onClick }: TodayRunCardProps) {
  const { t } = useTranslation("schedule");
  const hasFailed = deriveStatus(task) === "error";
  return (
    <button
      type="button"
      className={cn(
        "flex w-full cursor-pointer items-center gap-4 rounded-control border border-line px-3 py-2 text-left hover:bg-fill",
        selected && "bg-fill ring-1 ring-line-strong",
      )}
      onClick={onClick}
    >
      <span className="text-small tabular-nums">{time}</span>
      <span className="min-w-0 flex-1">
        <span className="block truncate text-small font-medium">{task.name}</span>
        <span className="block truncate text-caption text-tertiary">{agentName}</span>
      </span>
      {hasFailed ? (
        <Tag color="error">{t("taskStatus.failed")}</Tag>
      ) : (
        <span className="text-caption text-tertiary">{t("taskStatus.pending")}</span>
      )}
    </button>
  );
}
