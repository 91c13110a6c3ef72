import { X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { useBreakpoint } from "#src/components/ui/use-breakpoint.ts";
import type { LeaveForNavigation } from "#src/components/workspace/schedule/use-task-conversation.ts";
import { useTranslation } from "#src/i18n/agent.ts";
import { agentKey, loadAgentConfigs, useAgentTexts } from "#src/stores/agent-texts/index.ts";
import { captureDraftScope, isDraftScopeActive } from "#src/stores/chat/drafts/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { selectShownDevice, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { AgentConfigDetailPage } from "./agent-config-detail-page.tsx";
import { AgentCard } from "./frame/agent-card.tsx";
import type { AgentConfigKey } from "./frame/nav-items.ts";
import { Navigation } from "./frame/navigation.tsx";

type AgentConfigModalBodyProps = {
  onClose: () => void;
  /** Goes unless there are words that would be lost. */
  attempt: (go: () => void) => void;
  /** Changes when the user has given up an edit. */
  edition: number;
};

export function AgentConfigModalBody({ onClose, attempt, edition }: AgentConfigModalBodyProps) {
  const { t } = useTranslation(["agent", "common"]);
  const { openSettings } = useSettingsNav();
  const [opened] = useState(() => useWorkspaceStore.getState());
  const [agentId, setAgentId] = useState(opened.currentAgentId ?? "");
  const [current, setCurrent] = useState<AgentConfigKey>("soul");
  const narrow = !useBreakpoint("lg");
  const agents = useWorkspaceStore((state) => state.agents);
  const deviceSn = selectShownDevice(opened);
  const isSameDevice = useWorkspaceStore((state) => selectShownDevice(state) === deviceSn);
  const found = isSameDevice ? agents.find(({ id }) => id === agentId) : undefined;
  // What somebody is writing outlives the agent that was deleted elsewhere.
  const [agent, setAgent] = useState(found);
  if (found && found !== agent) setAgent(found);

  const place = { deviceSn: deviceSn ?? "", agentId };
  const files = useAgentTexts((texts) => texts.files[agentKey(place)]?.value);
  const onLook = useRef(loadAgentConfigs);
  useEffect(() => {
    if (deviceSn && agentId) void onLook.current({ deviceSn, agentId });
  }, [deviceSn, agentId]);

  /** Lets a page take the user elsewhere; the window closes when that has worked and is still wanted. */
  const leaveFor: LeaveForNavigation = (step) => {
    const scope = captureDraftScope();
    const connection = useConnectionStore.getState().result;
    const isCurrent = () =>
      useWorkspaceStore.getState().agentConfigModalOpen &&
      isDraftScopeActive(scope) &&
      useConnectionStore.getState().result === connection;
    attempt(() => {
      if (!isCurrent()) return;
      void step().then(
        (isDone) => isDone && isCurrent() && onClose(),
        (error: unknown) => console.warn("[agents] the way out of an agent's settings failed:", error),
      );
    });
  };
  const openMessengers = () => {
    onClose();
    openSettings("im");
  };
  const open = (key: AgentConfigKey) => {
    if (key === current) return;
    attempt(() => (key === "im-channel" ? openMessengers() : setCurrent(key)));
  };
  const close = (
    <Button
      variant="ghost"
      size="toolbar-icon"
      className="absolute top-4 right-4 z-1"
      aria-label={t("common:close")}
      onClick={() => attempt(onClose)}
    >
      <X />
    </Button>
  );
  if (!agent || !deviceSn) {
    return (
      <div className="relative grid h-full place-items-center">
        {close}
        <DataUnavailableState availability="unavailable" />
      </div>
    );
  }
  return (
    <div className={cn("relative flex h-full", narrow && "flex-col")}>
      <Navigation
        agent={agent}
        current={current}
        counts={{}}
        without={files?.["AGENTS"]?.trim() ? [] : ["AGENTS"]}
        narrow={narrow}
        card={<AgentCard agent={agent} onChoose={(id) => attempt(() => setAgentId(id))} />}
        onOpen={open}
      />
      <div
        className={cn(
          "relative flex min-h-0 min-w-0 flex-1 flex-col overflow-hidden rounded-bubble bg-surface shadow-sheet",
          narrow ? "m-2 mt-1" : "my-2 mr-2",
        )}
      >
        {!narrow && close}
        {!found && (
          <p role="alert" className="border-b border-line px-10 py-3 text-small text-secondary">
            {t("gone", { name: agent.name })}
          </p>
        )}
        <AgentConfigDetailPage
          key={`${agentId} ${current} ${edition}`}
          agent={agent}
          place={place}
          fileKey={current}
          onNavigateAway={leaveFor}
        />
      </div>
      {narrow && close}
    </div>
  );
}
