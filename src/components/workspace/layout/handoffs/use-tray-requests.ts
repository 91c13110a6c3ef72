import { useNavigate } from "@tanstack/react-router";
import { useEffect, useEffectEvent } from "react";
import type { TrayOpenRequest } from "#shared/tray.ts";
import { markNotificationRead } from "#src/services/notifications/feed.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { searchWithoutSettings } from "#src/utils/settings/search.ts";
import { onlyPage } from "./chat-place.ts";
import { useNewChat } from "./use-new-chat.ts";
import { useShowSession } from "./use-show-session.ts";
import { useWayToPage } from "./use-way-to-page.ts";

/** Shows what was chosen in the system's menus and notifications. */
export function useTrayRequests(): void {
  const navigate = useNavigate();
  const showSession = useShowSession();
  const { openBlankChat } = useNewChat(onlyPage);
  const mayGo = useWayToPage();
  const open = useEffectEvent(async (request: TrayOpenRequest) => {
    if (!(await mayGo())) return undefined;
    if (request.action === "new-task") return openBlankChat();
    if (request.action === "session") {
      const { notificationId } = request;
      if (notificationId) void markNotificationRead(notificationId).catch(() => {});
      return showSession(request);
    }
    await navigate({ to: ".", search: searchWithoutSettings });
    useConversationSearchStore.getState().hide();
    // In a narrow window the rail goes with each change of the address.
    requestAnimationFrame(() => {
      useWorkspaceStore.getState().setRailExpanded(true);
      requestAnimationFrame(() => document.querySelector<HTMLElement>("[data-conversation]")?.focus());
    });
  });
  useEffect(() => desktop()?.tray?.onOpenRequest?.((request) => void open(request)), []);
}
