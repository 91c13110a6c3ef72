import type { MemoryActivity, MemoryRecord } from "#shared/bridge/memory-calls.ts";
import { useTranslation } from "#src/i18n/memory.ts";
import { readRecordPage } from "#src/stores/portable-memory/read-pages.ts";
import { DeleteButton } from "./delete-button.tsx";
import { ListEnd } from "./list-end.tsx";
import { timeOf } from "./times.ts";
import { usePaged } from "./use-paged.ts";

const MOST_ROWS = 400;

type Repeated = { record: MemoryRecord; times: number };

/** The same words looked at again are one row. */
function collapseRepeats(records: readonly MemoryRecord[]): Repeated[] {
  const rows: Repeated[] = [];
  for (const record of records) {
    const last = rows.at(-1);
    if (last?.record.text === record.text && last.record.kind === record.kind) last.times++;
    else rows.push({ record, times: 1 });
  }
  return rows;
}

type Props = { date: string; activity: MemoryActivity; onDeleted: () => void };

/** What was done during a stay in one program. */
export function ActivityRecords({ date, activity, onDeleted }: Props) {
  const { t } = useTranslation("memory");
  const range = { from: activity.id, to: activity.lastId };
  const list = usePaged<MemoryRecord>((place) => readRecordPage(date, range, place), MOST_ROWS);
  return (
    <ol className="mt-2 flex flex-col gap-3 border-l border-line-strong pl-4">
      {collapseRepeats(list.items).map(({ record, times }) => (
        <li key={record.id} className="group/record relative min-w-0 pr-8">
          <div className="text-caption text-tertiary">
            <time dateTime={new Date(record.startedAt).toISOString()}>{timeOf(record.startedAt)}</time>
            {" · "}
            {record.kind !== "unknown" && t(`kinds.${record.kind}`)}
            {times > 1 && `, ${t("history.times", { count: times })}`}
            {record.title && record.title !== activity.title && (
              <span title={record.title}>
                {" · "}
                {record.title}
              </span>
            )}
          </div>
          <p dir="auto" className="line-clamp-3 text-small wrap-anywhere whitespace-pre-line">
            {record.text}
          </p>
          {times === 1 && (
            <div className="absolute top-0 right-0 opacity-0 transition-opacity group-focus-within/record:opacity-100 group-hover/record:opacity-100">
              <DeleteButton
                date={date}
                group={{ id: record.id, lastId: record.id, sourceCount: record.sourceCount }}
                label={t("history.deleteRecord")}
                count={1}
                app={record.app}
                onDeleted={() => {
                  list.removeItem(record.id);
                  onDeleted();
                }}
              />
            </div>
          )}
        </li>
      ))}
      <ListEnd list={list} />
    </ol>
  );
}
