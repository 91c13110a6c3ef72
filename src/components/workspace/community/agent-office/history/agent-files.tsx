import { Button } from "#src/components/ui/button.tsx";
import { ProducedFiles } from "#src/components/workspace/chat-content/index.ts";
import { useTranslation } from "#src/i18n/community.ts";
import type { OfficeAgentOutput } from "./outputs.ts";
import { useOfficeAgentOutputHistory } from "./use-outputs.ts";
import { momentText } from "#src/utils/moment-text.ts";

/** What an agent has made, the newest first. */
export function OfficeAgentFiles({ agentId }: { agentId: string }) {
  const { t } = useTranslation("community");
  const { outputs, loading, error, partial, retry } = useOfficeAgentOutputHistory(agentId);
  const note = error
    ? t("office.window.filesMissing")
    : loading
      ? t("office.window.loading")
      : outputs.length === 0
        ? t("office.window.noFiles")
        : partial
          ? t("office.window.moreFiles")
          : undefined;
  return (
    <div className="flex min-h-24 flex-1 flex-col gap-4 overflow-y-auto px-7 pb-5">
      {outputs.map((output) => (
        <OfficeAgentHistoricalOutputCard key={output.key} output={output} />
      ))}
      {note && (
        <p role="status" className="text-small text-tertiary">
          {note}
        </p>
      )}
      {error && (
        <Button size="sm" variant="outline" className="self-start" onClick={retry}>
          {t("office.retry")}
        </Button>
      )}
    </div>
  );
}

function OfficeAgentHistoricalOutputCard({ output: { files, completedAt } }: { output: OfficeAgentOutput }) {
  useTranslation("community");
  const time = new Date(completedAt);
  const isKnown = completedAt > 0 && !Number.isNaN(time.getTime());
  return (
    <section className="flex flex-col gap-2">
      {isKnown && (
        <time dateTime={time.toISOString()} className="text-footnote text-tertiary">
          {momentText(time)}
        </time>
      )}
      <ProducedFiles files={[...files]} />
    </section>
  );
}
