import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatRelativeTime } from "#src/utils/chat/converters/relative-time.ts";
import { madeAt } from "#src/utils/chat-text/produced-files-view.ts";
import { AgentApps } from "../agent-apps.tsx";
import { AgentChatFilesEmpty } from "./agent-chat-files-empty.tsx";
import { AgentChatFilesHeader } from "./agent-chat-files-header.tsx";
import { AgentChatFilesSkeleton } from "./agent-chat-files-skeleton.tsx";
import type { FileFilter } from "./filters.ts";
import { ProducedFileRow } from "./produced-file-row.tsx";
import { useCanvasItems } from "./use-canvas-items.ts";
import { useProducedSections } from "./use-produced-sections.ts";

type AgentChatFilesProps = {
  client: LocalServerClient | undefined;
  agentId: string;
  onShowNewest?: (() => void) | undefined;
};

/** Everything that an agent has made, by conversation. */
export function AgentChatFiles({ client, agentId, onShowNewest }: AgentChatFilesProps) {
  const { t } = useTranslation("chat");
  const [search, setSearch] = useState("");
  const [filter, setFilter] = useState<FileFilter>("all");
  const { sections, isLoading, hasFailed, isStuck, hasMore, loadMore, retry } = useProducedSections(
    client,
    agentId,
    search,
    filter,
  );
  const filtered = search.trim() !== "" || filter !== "all";
  // A list that is on its way or can't be had says nothing of what there is.
  useCanvasItems(client, agentId, filtered || isLoading || hasFailed ? undefined : sections);
  const clear = () => {
    setSearch("");
    setFilter("all");
  };
  return (
    <>
      <AgentChatFilesHeader
        total={sections.reduce((sum, { files }) => sum + files.length, 0)}
        searchQuery={search}
        onSearchChange={setSearch}
        activeFilter={filter}
        onFilterChange={setFilter}
        onShowNewest={onShowNewest}
      />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <AgentApps agentId={agentId} />
        {client &&
          sections.map(({ session_id, session_title, updated_at, files }) => (
            <section key={session_id} className="px-2 pt-4 last:pb-4">
              <h3 className="mb-1 flex items-baseline gap-3 px-2 text-footnote font-medium text-secondary">
                <span className="min-w-0 flex-1 truncate">{session_title || t("newConversation")}</span>
                <span className="text-caption font-normal text-tertiary">{formatRelativeTime(madeAt(updated_at))}</span>
              </h3>
              <ul>
                {files.map((file) => (
                  <ProducedFileRow key={file.path} client={client} file={file} />
                ))}
              </ul>
            </section>
          ))}
        {sections.length === 0 && isLoading && <AgentChatFilesSkeleton />}
        {sections.length === 0 && hasFailed && (
          <DataUnavailableState availability="failed" className="flex-1" onAction={retry} />
        )}
        {!client && <DataUnavailableState availability="unavailable" className="flex-1" />}
        {client && sections.length === 0 && !isLoading && !hasFailed && (
          <AgentChatFilesEmpty filtered={filtered} onClearFilters={clear} />
        )}
        {isStuck && (
          <p role="alert" className="mx-4 mt-4 text-footnote text-error">
            {t("capabilities.notLoaded")}
          </p>
        )}
        {hasMore && (
          <Button variant="ghost" size="sm" className="m-4 self-start" busy={isLoading} onClick={loadMore}>
            {t("filesHeader.older")}
          </Button>
        )}
      </div>
    </>
  );
}
