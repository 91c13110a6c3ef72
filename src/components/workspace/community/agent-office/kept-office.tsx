import { useLocation, useNavigate } from "@tanstack/react-router";
import { cn } from "#src/components/ui/class-names.ts";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useOpenConversation } from "#src/components/workspace/layout/feed/use-open-conversation.ts";
import { AgentOfficePage } from "./agent-office-page.tsx";

/** The office stays as one left it while one is elsewhere: hidden, out of reach and without a frame. */
export function KeptAgentOffice() {
  const navigate = useNavigate();
  const openConversation = useOpenConversation();
  const isActive = useLocation({ select: ({ pathname }) => pathname === "/workspace/agent-office" });
  const entryAgentId = useLocation({
    select: ({ search }) => ("focusAgentId" in search ? search.focusAgentId : undefined),
  });
  return (
    <div inert={!isActive} className={cn("absolute inset-0", isActive ? "z-50" : "pointer-events-none invisible")}>
      <ModuleFrame surface="white" agentOfficeActive>
        <AgentOfficePage
          isActive={isActive}
          entryAgentId={entryAgentId}
          onOpenChat={(agentId, conversationId) =>
            void (conversationId
              ? openConversation(agentId, conversationId)
              : navigate({ to: "/workspace/chat/$agentId", params: { agentId } }))
          }
        />
      </ModuleFrame>
    </div>
  );
}
