import { type KeyboardEvent, useEffect, useRef } from "react";
import { agentIdFromSessionId } from "#shared/chat-protocol.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useFocusReturn } from "#src/components/ui/overlay/use-focus-return.ts";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { SessionHit } from "#src/services/local-server/domains/chat.ts";
import { formatRelativeTime } from "#src/utils/chat/converters/relative-time.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { nameSkills } from "#src/stores/chat/skill-names.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { hiddenAgents } from "#src/stores/workspace/hidden-agents.ts";
import { isComposing } from "#src/utils/composing.ts";
import { useOpenGeneratedApp } from "../../generated-app/rail-apps.ts";
import { scheduleRouteFocusHandoff } from "../route-focus.ts";
import { SearchSnippet } from "./search-snippet.tsx";
import { useOpenConversation } from "./use-open-conversation.ts";
import { useShownConversation } from "./use-shown-conversation.ts";
import { useSessionSearch } from "./use-session-search.ts";

const openFirst = (results: HTMLElement | null) => results?.querySelector<HTMLElement>("[data-conversation]")?.click();

/** Takes the place of the navigation while the user looks for a conversation. */
export function RailSearch() {
  const { t } = useTranslation("chat");
  const { query, asked, setQuery, hide } = useConversationSearchStore();
  const field = useRef<HTMLInputElement>(null);
  const search = useRef<HTMLDivElement>(null);
  const found = useSessionSearch(query);
  const count = found.data?.sessions.length ?? 0;
  /** Enter was pressed before anything was found. */
  const isEntered = useRef(false);
  useFocusReturn(search);
  // Who came from a row of the rail finds it drawn anew.
  useEffect(() => () => void scheduleRouteFocusHandoff(), []);
  useEffect(() => {
    if (!asked) return;
    field.current?.focus();
    field.current?.select();
  }, [asked]);
  useEffect(() => {
    if (found.loading || !isEntered.current) return;
    isEntered.current = false;
    openFirst(search.current);
  }, [found.loading]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return;
    if (event.key === "Escape") {
      event.preventDefault();
      hide();
    } else if (event.key === "Enter" && event.target === field.current) {
      event.preventDefault();
      isEntered.current = found.loading;
      openFirst(search.current);
    }
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- keys of the field and of the results
    <div ref={search} className="flex min-h-0 flex-1 flex-col" onKeyDown={onKeyDown}>
      <SearchField
        inputRef={field}
        value={query}
        placeholder={t("search.placeholder")}
        showClear={false}
        closeLabel={t("search.close")}
        className="mb-3 shrink-0"
        onValueChange={(value) => {
          isEntered.current = false;
          setQuery(value);
        }}
        onClose={hide}
      />
      <p role="status" className="sr-only">
        {count > 0 && t("search.found", { count })}
      </p>
      <div className="wall-scroll min-h-0 flex-1 pb-6">
        <SearchResults query={query} found={found} />
      </div>
    </div>
  );
}

type SearchResultsProps = { query: string; found: ReturnType<typeof useSessionSearch> };

function SearchResults({ query, found }: SearchResultsProps) {
  const { t } = useTranslation(["chat", "device"]);
  const { data, isCut, loading, error, isMissing, disconnected, retry } = found;
  const shownId = useShownConversation();
  if (loading) {
    return (
      <div role="status" aria-label={t("search.searching")} className="flex flex-col gap-6 px-3 py-2">
        {["w-3/5", "w-4/5", "w-1/2"].map((width) => (
          <div key={width} className="flex flex-col gap-2.5">
            <Skeleton className={cn("h-3.5", width)} />
            <Skeleton className="h-3" />
          </div>
        ))}
      </div>
    );
  }
  if (error) {
    return (
      <div role="status" className="px-3 text-footnote text-secondary">
        <p>{isMissing ? t("device:failure.tooOld") : t("search.failed")}</p>
        {!isMissing && (
          <Button variant="outline" size="sm" className="mt-3" onClick={retry}>
            {t("search.retry")}
          </Button>
        )}
      </div>
    );
  }
  if (!data?.sessions.length) {
    const note = disconnected ? "search.away" : data ? "search.nothing" : "search.hint";
    return (
      <p role="status" className="mx-3 line-clamp-6 text-footnote wrap-anywhere text-tertiary">
        {t(note, { query: query.trim() })}
      </p>
    );
  }
  return (
    <>
      <ul aria-label={t("search.results")}>
        {data.sessions.map((hit) => (
          <SearchResult key={`${hit.session_id} ${hit.message_id}`} hit={hit} active={hit.session_id === shownId} />
        ))}
      </ul>
      {isCut && <p className="mt-3 px-3 text-caption text-tertiary">{t("search.more")}</p>}
      {data.skipped.length > 0 && <p className="mt-3 px-3 text-caption text-tertiary">{t("search.incomplete")}</p>}
    </>
  );
}

function SearchResult({ hit, active }: { hit: SessionHit; active: boolean }) {
  const { t } = useTranslation("chat");
  const openConversation = useOpenConversation();
  const openApp = useOpenGeneratedApp();
  const { session_id: id, title, snippet, updated_at: updatedAt, message_id: messageId } = hit;
  return (
    <li>
      <button
        type="button"
        data-conversation=""
        aria-current={active ? "page" : undefined}
        className={cn(
          "relative w-full cursor-pointer rounded-control px-3 py-2 text-left transition-colors select-none focus-visible:z-1",
          active ? "bg-selected shadow-sheet" : "hover:bg-track",
        )}
        onClick={() => {
          const agentId = agentIdFromSessionId(id) ?? "";
          const app = hiddenAgents.get(agentId);
          if (app !== undefined) return openApp(app);
          useConversationSearchStore.setState({ pressed: messageId });
          void openConversation(agentId, id, messageId);
          useChatStore.getState().requestComposerFocus(id);
        }}
      >
        <span className="flex items-baseline gap-3">
          <span dir="auto" className="min-w-0 flex-1 truncate text-left text-small font-medium">
            {nameSkills(title ?? "") || t("newConversation")}
          </span>
          <span className="text-caption whitespace-nowrap text-tertiary">{formatRelativeTime(updatedAt)}</span>
        </span>
        {snippet && (
          <span className="mt-0.5 line-clamp-2 text-footnote wrap-anywhere text-secondary">
            <SearchSnippet text={snippet} />
          </span>
        )}
      </button>
    </li>
  );
}
