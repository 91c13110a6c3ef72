import { useLocation, useNavigate } from "@tanstack/react-router";
import { cn } from "#src/components/ui/class-names.ts";
import { useSettingsSearch } from "#src/components/profile/settings/use-settings-nav.ts";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { OpensFiles } from "#src/components/workspace/chat/panel/opens-files.tsx";
import { useOpenConversation } from "#src/components/workspace/layout/feed/use-open-conversation.ts";
import { AgentOfficePage } from "./agent-office-page.tsx";
import { OfficeShownContext } from "./while-shown.ts";

/** The office stays as one left it while one is elsewhere: hidden, out of reach and without a frame. Below the settings it rests, too. */
export function KeptAgentOffice() {
  const navigate = useNavigate();
  const openConversation = useOpenConversation();
  const isThere = useLocation({ select: ({ pathname }) => pathname === "/workspace/agent-office" });
  const isCovered = useSettingsSearch().settings !== undefined;
  const entryAgentId = useLocation({
    select: ({ search }) => ("focusAgentId" in search ? search.focusAgentId : undefined),
  });
  const isActive = isThere && !isCovered;
  return (
    <OfficeShownContext value={isActive}>
      <div
        inert={!isThere}
        className={cn("absolute inset-0 top-(--above)", isThere ? "z-50" : "pointer-events-none invisible")}
      >
        <ModuleFrame surface="white" agentOfficeActive={isThere}>
          <OpensFiles isSeen={isThere}>
            <AgentOfficePage
              isActive={isActive}
              entryAgentId={entryAgentId}
              onOpenChat={(agentId, conversationId) =>
                void (conversationId
                  ? openConversation(agentId, conversationId)
                  : navigate({ to: "/workspace/chat/$agentId", params: { agentId } }))
              }
            />
          </OpensFiles>
        </ModuleFrame>
      </div>
    </OfficeShownContext>
  );
}
