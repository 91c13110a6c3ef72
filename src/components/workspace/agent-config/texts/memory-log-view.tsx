import { BookOpenText, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/agent.ts";
import {
  agentKey,
  type AgentPlace,
  deleteMemoryLogDay,
  loadAgentConfigs,
  useAgentTexts,
} from "#src/stores/agent-texts/index.ts";
import { type MemoryLogEntry, parseMemoryLogMarkdown } from "#src/stores/agent-texts/memory-log.ts";
import type { Agent } from "#src/stores/workspace/index.ts";
import { dateText } from "#src/utils/formats.ts";
import { AgentPage } from "../frame/agent-page.tsx";
import { LoadedTexts } from "./loaded-texts.tsx";
import { saveFailureText } from "./reason.ts";

/** The digits of a log are whatever an agent wrote. */
function dateIn(date: string, options: Intl.DateTimeFormatOptions): string {
  return dateText(`${date}T12:00:00Z`, { ...options, timeZone: "UTC" }) || date;
}

/** The days of each month, those of one date as one. */
function monthsOf(entries: readonly MemoryLogEntry[]): [month: string, days: [date: string, items: string[]][]][] {
  const months = Map.groupBy(entries, ({ date }) => date.slice(0, 7));
  return [...months].map(([month, days]) => [
    month,
    [...Map.groupBy(days, ({ date }) => date)].map(([date, all]) => [date, all.flatMap(({ items }) => items)]),
  ]);
}

/** What the agent has noted, day by day. */
export function MemoryLogView({ agent, place }: { agent: Agent; place: AgentPlace }) {
  const { t } = useTranslation(["agent", "common"]);
  const confirm = useConfirm();
  const [deleting, setDeleting] = useState("");
  const files = useAgentTexts((texts) => texts.files[agentKey(place)]);
  const log = files?.value?.["MEMORY_LOG"] ?? "";
  const months = useMemo(() => monthsOf(parseMemoryLogMarkdown(log)), [log]);
  const remove = async (date: string, items: readonly string[]) => {
    const isSure = await confirm({
      title: t("log.deleteQuestion", { date: dateIn(date, { dateStyle: "long" }) }),
      description: t("log.deleteNote", { count: items.length }),
      confirmLabel: t("common:delete"),
      cancelLabel: t("sections.keep"),
      tone: "destructive",
    });
    if (!isSure) return;
    setDeleting(date);
    await deleteMemoryLogDay(place, date, items).catch((error: unknown) =>
      notify.error(saveFailureText(error), { id: "agent-text" }),
    );
    setDeleting("");
  };
  return (
    <AgentPage title={t("nav.MEMORY_LOG")} intro={t("log.intro", { name: agent.name })}>
      <LoadedTexts loaded={files} onRetry={() => void loadAgentConfigs(place)}>
        {() =>
          months.length === 0 ? (
            <EmptyState
              icon={BookOpenText}
              title={t("log.emptyTitle")}
              description={t("log.emptySubtitle", { name: agent.name })}
            />
          ) : (
            <div className="grid gap-7">
              {months.map(([month, days]) => (
                <InfoPanel
                  key={month}
                  title={
                    <>
                      {dateIn(`${month}-15`, { month: "long", year: "numeric" })}
                      {" · "}
                      {t("sectionEditor.memoryCount", {
                        count: days.reduce((sum, [, items]) => sum + items.length, 0),
                      })}
                    </>
                  }
                >
                  {days.map(([date, items]) => (
                    <div key={date} className="group/day border-b border-line py-3.5 last:border-b-0">
                      <div className="flex items-center">
                        <h4 className="flex-1 text-footnote font-medium text-secondary first-letter:uppercase">
                          {dateIn(date, { weekday: "long", month: "long", day: "numeric" })}
                          <span className="font-normal text-tertiary">
                            {" · "}
                            {t("sectionEditor.itemsUnit", { count: items.length })}
                          </span>
                        </h4>
                        <Button
                          variant="ghost"
                          size="toolbar-icon"
                          className="-my-1.5 -mr-2 shown-near transition-opacity group-hover/day:opacity-100 focus-visible:opacity-100 aria-busy:opacity-100"
                          aria-label={t("log.delete", { date: dateIn(date, { dateStyle: "long" }) })}
                          busy={deleting === date}
                          onClick={() => void remove(date, items)}
                        >
                          <Trash2 className="size-4" strokeWidth={1.75} />
                        </Button>
                      </div>
                      <ul className="mt-0.5 grid gap-1">
                        {items.map((item, at) => (
                          <li key={at} dir="auto" className="text-left text-small wrap-anywhere">
                            {item}
                          </li>
                        ))}
                      </ul>
                    </div>
                  ))}
                </InfoPanel>
              ))}
            </div>
          )
        }
      </LoadedTexts>
    </AgentPage>
  );
}
