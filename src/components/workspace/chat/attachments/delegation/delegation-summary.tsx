import { CircleCheck } from "lucide-react";
import { canOpenGeneratedApps, useOpenGeneratedApp } from "#src/components/workspace/generated-app/rail-apps.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { ContentSummaryCard, PublishedApp } from "#src/utils/chat-text/produced-files-view.ts";
import { ChatCard } from "../../../chat-content/card/chat-card.tsx";

type DelegationSummaryProps = { card: ContentSummaryCard; convId: string; turnId: string | undefined };

/** What other agents were asked to do, and the apps that came of it. */
export function DelegationSummary({ card }: DelegationSummaryProps) {
  const { title, lines, results = [] } = card;
  return (
    <ChatCard testId="content-summary-card" icon={<CircleCheck size={16} strokeWidth={1.75} />} title={title}>
      {lines.map((line, at) => (
        <p key={`${at} ${line}`} className="truncate" title={line}>
          {line}
        </p>
      ))}
      {results.map((result) => (
        <ReplyAppLauncher
          key={`${result.name} ${result.app_instance_id} ${result.current_version_id}`}
          result={result}
        />
      ))}
    </ChatCard>
  );
}

/** An app that runs by now, as the agent published it. */
export function ReplyAppLauncher({ result: { name, display_name } }: { result: PublishedApp }) {
  const { t } = useTranslation();
  const open = useOpenGeneratedApp();
  if (!canOpenGeneratedApps()) return null;
  return (
    <div className="mt-2 flex items-center gap-3">
      <p className="grid min-w-0 flex-1">
        <span className="truncate font-medium text-primary">{display_name}</span>
        <span className="text-caption text-tertiary">{t("generatedApp.creationReady")}</span>
      </p>
      <Button size="sm" variant="outline" onClick={() => open(name)}>
        {t("generatedApp.creationOpen")}
      </Button>
    </div>
  );
}
