import { useNavigate } from "@tanstack/react-router";
import { useEffect, useEffectEvent } from "react";
import { snMatches } from "#shared/device-serial.ts";
import type { TrayOpenRequest } from "#shared/tray.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { searchWithoutSettings } from "#src/utils/settings/search.ts";
import { useOpenConversation } from "../feed/use-open-conversation.ts";
import { onlyPage } from "./chat-place.ts";
import { useNewChat } from "./use-new-chat.ts";

/** A notification can be about a device that isn't the one in use. */
async function reachDevice(deviceSn: string | undefined): Promise<boolean> {
  if (!deviceSn || snMatches(deviceSn, useConnectionStore.getState().result?.deviceSn)) return true;
  const { devices, switchToDevice } = useRelayStore.getState();
  const binding = bindingOf(devices, deviceSn);
  return binding !== undefined && (await switchToDevice(deviceSn, { binding }));
}

/** Shows what was chosen in the system's menus and notifications. */
export function useTrayRequests(): void {
  const navigate = useNavigate();
  const openConversation = useOpenConversation(onlyPage);
  const { openBlankChat } = useNewChat(onlyPage);
  const open = useEffectEvent(async (request: TrayOpenRequest) => {
    if (request.action === "new-task") return openBlankChat();
    if (request.action === "session") {
      if (await reachDevice(request.deviceSn)) await openConversation(request.agentId, request.sessionId);
      return;
    }
    void navigate({ to: ".", search: searchWithoutSettings });
    useConversationSearchStore.getState().hide();
    useWorkspaceStore.getState().setRailExpanded(true);
    requestAnimationFrame(() => document.querySelector<HTMLElement>("[data-conversation]")?.focus());
  });
  useEffect(() => desktop()?.tray?.onOpenRequest?.((request) => void open(request)), []);
}
