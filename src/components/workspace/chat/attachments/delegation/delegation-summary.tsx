import { ChevronRight, CircleCheck } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useOpenGeneratedApp } from "#src/components/workspace/generated-app/rail-apps.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import type { ContentSummaryCard, PublishedApp } from "#src/utils/chat-text/produced-files-view.ts";
import { ChatCard } from "../../../chat-content/card/chat-card.tsx";
import { LazyDelegationViewer } from "./lazy-viewer.tsx";

type DelegationSummaryProps = { card: ContentSummaryCard; convId: string; turnId: string | undefined };

/** What other agents were asked, and the apps that came of it. */
export function DelegationSummary({ card, convId, turnId }: DelegationSummaryProps) {
  const agentId = useWorkspaceStore(({ currentAgentId }) => currentAgentId);
  const [chosen, choose] = useState<number>();
  const { title, lines, refs, results = [] } = card;
  const sessions = agentId ? refs.filter(({ kind }) => kind === "session") : [];
  const shown = chosen === undefined ? undefined : sessions[chosen];
  return (
    <ChatCard testId="content-summary-card" icon={<CircleCheck size={16} strokeWidth={1.75} />} title={title}>
      {lines.map((line, at) => (
        <p key={`${at} ${line}`} className="truncate" title={line}>
          {line}
        </p>
      ))}
      {sessions.map(({ ref_id, name }, at) => (
        <button
          key={`${at} ${ref_id}`}
          type="button"
          className="flex h-7 max-w-full cursor-pointer items-center gap-1 text-accent underline-offset-3 hover:underline"
          onClick={() => choose(at)}
        >
          <span className="truncate">{name}</span>
          <ChevronRight aria-hidden strokeWidth={1.75} className="size-3.5 shrink-0" />
        </button>
      ))}
      {results.map((result) => (
        <ReplyAppLauncher
          key={`${result.name} ${result.app_instance_id} ${result.current_version_id}`}
          result={result}
        />
      ))}
      <LazyDelegationViewer
        task={
          shown && agentId
            ? { title: shown.name, agentId, sessionId: convId, turnId, taskIndex: chosen ?? 0 }
            : undefined
        }
        onClose={() => choose(undefined)}
      />
    </ChatCard>
  );
}

/** An app that runs by now, as the agent published it. */
export function ReplyAppLauncher({ result: { name, display_name } }: { result: PublishedApp }) {
  const { t } = useTranslation();
  const open = useOpenGeneratedApp();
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
