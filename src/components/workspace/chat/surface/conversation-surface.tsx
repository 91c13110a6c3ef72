import type { ReactNode } from "react";
import type { Agent } from "#src/stores/workspace/index.ts";
import { ChatPanel, type ChatPanelProps } from "../panel/chat-panel.tsx";
import { ChatAnnouncementBanner, useCloneBootstrapAnnouncement } from "./announcement.tsx";
import { useSeenConversation } from "./use-seen-conversation.ts";

type ChatConversationSurfaceProps = Omit<ChatPanelProps, "agent"> & {
  agent: Agent;
  header?: ReactNode;
  /** Keeps the header's place free, so that nothing jumps when one comes. */
  reserveHeaderSpace?: boolean;
};

/** Header and panel. Whatever comes or goes around it, the panel stays the same, with its composer and its place. */
export function ChatConversationSurface({
  header,
  reserveHeaderSpace = false,
  ...panel
}: ChatConversationSurfaceProps) {
  useSeenConversation(panel.conversationId);
  const announcement = useCloneBootstrapAnnouncement(panel.agent);
  return (
    <>
      <div key="header" className="contents">
        {header || (reserveHeaderSpace && <div aria-hidden className="h-14 shrink-0" />)}
      </div>
      <div key="announcement" className="contents">
        {announcement && <ChatAnnouncementBanner agentId={panel.agent.id} {...announcement} />}
      </div>
      <ChatPanel key="panel" {...panel} />
    </>
  );
}
