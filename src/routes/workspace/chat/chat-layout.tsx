import { useNavigate, useParams, useSearch } from "@tanstack/react-router";
import { useEffect } from "react";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { ChatConversationSkeleton } from "#src/components/workspace/chat/panel/conversation-skeleton.tsx";
import { ChatConversationSurface } from "#src/components/workspace/chat/surface/conversation-surface.tsx";
import { AgentNotFoundState, NoDeviceState } from "#src/components/workspace/chat/surface/dead-ends.tsx";
import { desktop } from "#src/utils/desktop.ts";
import { useWorkspaceConversationRefresh } from "#src/components/workspace/layout/feed/use-conversation-refresh.ts";
import { DesktopChatHeader } from "#src/components/workspace/chat/surface/desktop-chat-header.tsx";
import { MobileChatHeader } from "#src/components/workspace/chat/surface/mobile-header.tsx";
import { useNoDeviceBound } from "#src/stores/relay/no-device-bound.ts";
import { resolveLandingAgent, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { useAgentDeletedRedirect } from "./agent-deleted.ts";
import { useChatNavigation } from "./navigation.ts";
import { useConversationRecovery } from "./recovery.ts";
import { useSelection } from "./selection.ts";

/** The chat pages. They share one panel, so that a new chat turns into a conversation without a change of screen. */
export function ChatLayout() {
  const { agentId } = useParams({ strict: false });
  const { conversationId = null, anchorMessageId, prompt } = useSearch({ from: "/workspace/chat" });
  const agents = useWorkspaceStore((state) => state.agents);
  const isLoaded = useWorkspaceStore((state) => state.agentsLoadedDeviceSn !== null && !state.loadingAgents);
  const hasNoDevice = useNoDeviceBound();
  const isWide = useBreakpoint("md");
  const navigate = useNavigate();
  const { openConversation, openNewSession, dropPrompt, leave } = useChatNavigation();

  const agent = agentId ? agents.find(({ id }) => id === agentId) : resolveLandingAgent(agents);
  useSelection(agent?.id, conversationId);
  useConversationRecovery(agent?.id, conversationId);
  useAgentDeletedRedirect(agentId);
  // Elsewhere the rail does this.
  const isDetached = desktop()?.window?.role === "detached-chat";
  useWorkspaceConversationRefresh(agent ? [agent] : [], agent?.id ?? null, isDetached);
  useEffect(() => {
    if (hasNoDevice && agentId) leave();
  }, [hasNoDevice, agentId, leave]);

  if (hasNoDevice)
    return (
      <ModuleFrame>
        <NoDeviceState onConnect={() => void navigate({ to: "/onboarding/setup" })} />
      </ModuleFrame>
    );
  if (!agent)
    return (
      <ModuleFrame>
        {isLoaded ? (
          <AgentNotFoundState onRetry={() => void useWorkspaceStore.getState().fetchAgents()} onBack={leave} />
        ) : (
          <ChatConversationSkeleton />
        )}
      </ModuleFrame>
    );

  const newSession = () => void openNewSession(agent.id);
  const header = isWide ? (
    <DesktopChatHeader
      agent={agent}
      conversationId={conversationId}
      onOpen={(id) => void openConversation(agent.id, id)}
      onNewSession={newSession}
      onDeleted={(next) => void openConversation(agent.id, next, { replace: true })}
    />
  ) : (
    <MobileChatHeader agent={agent} onBack={leave} onNewSession={newSession} />
  );
  return (
    <ModuleFrame>
      <ChatConversationSurface
        agent={agent}
        conversationId={conversationId}
        landing
        anchorMessageId={anchorMessageId}
        landingPrompt={prompt}
        onLandingPromptConsumed={dropPrompt}
        header={agentId && header}
        reserveHeaderSpace
        onConversationAccepted={(id) => void openConversation(agent.id, id)}
      />
    </ModuleFrame>
  );
}
