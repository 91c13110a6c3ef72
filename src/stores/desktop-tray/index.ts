import { create } from "zustand";
import { sameStanding } from "#shared/same-standing.ts";
import { i18n } from "#src/i18n/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useAuthStore } from "../auth/index.ts";
import { useChatStore } from "../chat/store.ts";
import { useTurnStateStore } from "../chat/turn-state.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import { collectDesktopTraySnapshot } from "./collect.ts";

/** Whether the workspace carries out what is chosen in the application menu. Its account area says so. */
export const useApplicationMenuStore = create<{ ready: boolean }>(() => ({ ready: false }));

/** Everything that the menus are made of. */
const sources = () => ({
  isLoggedIn: useAuthStore.getState().isLoggedIn,
  language: i18n.resolvedLanguage,
  agents: useWorkspaceStore.getState().agents,
  conversations: useChatStore.getState().conversationsByAgent,
  turns: useTurnStateStore.getState().turnStateBySession,
  owners: useTurnStateStore.getState().agentBySession,
  ready: useApplicationMenuStore.getState().ready,
});

/** Keeps the system's menus in step with the workspace, and sends only what changes them. */
export function startDesktopTray(): () => void {
  const host = desktop();
  const updateSnapshot = host?.tray?.updateSnapshot;
  if (!updateSnapshot) return () => {};
  let collected: ReturnType<typeof sources> | undefined;
  let sent = "";
  let isWaiting = false;
  let isOver = false;

  const sync = () => {
    isWaiting = false;
    const now = sources();
    // A streamed word changes the chat store, too, and nothing here.
    if (isOver || sameStanding(collected, now)) return;
    collected = now;
    const applicationMenuReady = now.ready && host.applicationMenu?.onAction !== undefined;
    const snapshot = { ...collectDesktopTraySnapshot(), applicationMenuReady };
    const text = JSON.stringify(snapshot);
    if (text === sent) return;
    sent = text;
    updateSnapshot(snapshot).catch((error: unknown) => console.warn("[tray] the host didn't take the update:", error));
  };
  /** Changes that come together are told together. */
  const changed = () => {
    if (isWaiting) return;
    isWaiting = true;
    queueMicrotask(sync);
  };

  const stores = [useAuthStore, useWorkspaceStore, useChatStore, useTurnStateStore, useApplicationMenuStore];
  const ends = stores.map((store) => store.subscribe(changed));
  i18n.on("languageChanged", changed);
  changed();
  return () => {
    isOver = true;
    for (const end of ends) end();
    i18n.off("languageChanged", changed);
  };
}
