import type { RegisteredRouter } from "@tanstack/react-router";
import { createStore } from "zustand";
import { useChatStore } from "#src/stores/chat/store.ts";
import { shownConversation } from "../feed/use-shown-conversation.ts";
import {
  type Direction,
  findWorkspaceHistoryTarget,
  type HistoryEntry,
  reduceWorkspaceHistory,
  type WorkspaceHistory,
} from "./workspace-history.ts";

function goneConversations(): Set<string> {
  const { historyLoadFailureByConv, locallyDeletedSessionIds } = useChatStore.getState();
  const unavailable = Object.entries(historyLoadFailureByConv).filter(([, failure]) => failure.unavailable);
  return new Set([...locallyDeletedSessionIds, ...unavailable.map(([id]) => id)]);
}

/** Moves through the places that the workspace window has shown, like a browser, but never to one that is gone. */
export function createWindowsWorkspaceNavigation(router: RegisteredRouter) {
  let visited: WorkspaceHistory = { entries: [] };
  const store = createStore(() => ({ canGoBack: false, canGoForward: false }));
  const target = (direction: Direction) => findWorkspaceHistoryTarget(visited, direction, goneConversations());
  const tell = () => {
    const next = { canGoBack: target(-1) !== undefined, canGoForward: target(1) !== undefined };
    const now = store.getState();
    if (now.canGoBack !== next.canGoBack || now.canGoForward !== next.canGoForward) store.setState(next);
  };

  const entryNow = (): HistoryEntry => {
    const { location } = router.history;
    const { pathname, href, state } = location;
    return {
      index: state.__TSR_index,
      key: state.__TSR_key ?? "",
      href,
      eligible: pathname.startsWith("/workspace/"),
      conversationId: shownConversation({ pathname, search: router.options.parseSearch(location.search) }) ?? undefined,
    };
  };

  return {
    store,
    start(): () => void {
      const record = (action: string) => {
        visited = reduceWorkspaceHistory(visited, entryNow(), action);
        tell();
      };
      record("RESET");
      const ends = [
        router.history.subscribe(({ action }) => record(action.type)),
        useChatStore.subscribe((now, before) => {
          if (
            now.historyLoadFailureByConv !== before.historyLoadFailureByConv ||
            now.locallyDeletedSessionIds !== before.locallyDeletedSessionIds
          )
            tell();
        }),
      ];
      return () => ends.forEach((end) => end());
    },
    go(direction: Direction): void {
      const entry = target(direction);
      if (entry && visited.current) router.history.go(entry.index - visited.current.index);
    },
  };
}
