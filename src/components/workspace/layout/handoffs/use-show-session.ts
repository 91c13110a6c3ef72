import { useRouter } from "@tanstack/react-router";
import type { AgentNavigationTarget } from "#shared/agent-session.ts";
import { snMatches } from "#shared/device-serial.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/chat.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { isSessionGoneError } from "#src/stores/chat/sessions/availability.ts";
import { isChatSessionUnavailable } from "#src/stores/chat/sessions/unavailable.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { switchOrTell } from "#src/stores/relay/switch-or-tell.ts";
import { hiddenAgents } from "#src/stores/workspace/hidden-agents.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { useOpenConversation } from "../feed/use-open-conversation.ts";
import { onlyPage } from "./chat-place.ts";
import { deviceInUse, ledElsewhere } from "./led-elsewhere.ts";

/** A notification can be about a device that isn't the one in use. */
export async function reachDevice(deviceSn: string | undefined): Promise<boolean> {
  if (!deviceSn || snMatches(deviceSn, useConnectionStore.getState().result?.deviceSn)) return true;
  const find = () => bindingOf(useRelayStore.getState().devices, deviceSn);
  // Right after the start the list may still be on its way.
  const told = find() ? undefined : await useRelayStore.getState().refreshDevices();
  const binding = find();
  if (binding) {
    const from = deviceInUse();
    const isThere = await switchOrTell(binding);
    if (isThere) ledElsewhere.tell({ from, to: binding });
    return isThere;
  }
  const why = told?.authoritative ? t("device:connection.left", { device: deviceSn }) : t("device:unknown.title");
  notify.info(why, { id: "device-switch" });
  return false;
}

type Session = {
  agentId: string;
  sessionId: string;
  deviceSn?: string | undefined;
  /** The turn of the conversation that is meant. */
  turnId?: string | undefined;
};

/** Whether the conversation was deleted. Whoever can't be asked, or doesn't say so, may still have it. */
async function isDeleted({ agentId, sessionId }: Session): Promise<boolean> {
  if (isChatSessionUnavailable(sessionId)) return true;
  const isListed = useChatStore.getState().conversationsByAgent[agentId]?.some(({ id }) => id === sessionId);
  const client = useConnectionStore.getState().result?.client;
  if (isListed || !client) return false;
  return client.getChatSession(agentId, sessionId).then(() => false, isSessionGoneError);
}

/** Whether the agent is there, but in no list: it works for an app alone, and its chats have no page. */
async function isUnlisted(agentId: string): Promise<boolean> {
  const isListed = () => useWorkspaceStore.getState().agents.some(({ id }) => id === agentId);
  // One that was made a moment ago may not be known yet.
  if (isListed() || !(await useWorkspaceStore.getState().fetchAgents()) || isListed()) return false;
  const client = useConnectionStore.getState().result?.client;
  return (
    client !== undefined &&
    client.getAgent(agentId).then(
      () => true,
      () => false,
    )
  );
}

/** Shows a conversation for who comes from outside of the chat, on whichever device it is. */
export function useShowSession() {
  const openConversation = useOpenConversation(onlyPage);
  const router = useRouter();
  /** False where nothing came of it. Whoever has reached the conversation, or gone elsewhere meanwhile, stays there. */
  const showTurn = async (target: AgentNavigationTarget): Promise<boolean> => {
    const [{ showAgentSession }, before] = [await import("./show-agent-session.ts"), router.state.location.href];
    return showAgentSession(router, target).then(
      () => true,
      (error: unknown) => {
        console.warn("[notifications] the turn doesn't show:", error);
        return router.state.location.href !== before;
      },
    );
  };
  return async ({ agentId, sessionId, deviceSn, turnId }: Session): Promise<void> => {
    if (!(await reachDevice(deviceSn))) return;
    const appId = hiddenAgents.get(agentId);
    if (appId !== undefined)
      return router.navigate({ to: "/workspace/apps/$appId", params: { appId }, search: onlyPage });
    // Another chat in its place would pass for the one that was meant.
    if (await isDeleted({ agentId, sessionId })) notify.info(t("chat:deleted.chat"), { id: "chat-deleted" });
    // The window has come forward. Which app it is isn't known here.
    else if (await isUnlisted(agentId)) return;
    else if (!turnId || !(await showTurn({ agentId, conversationId: sessionId, turnId })))
      await openConversation(agentId, sessionId);
  };
}
