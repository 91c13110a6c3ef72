import { type ReactNode, useId, useState } from "react";
import { PersistentDrawer } from "#src/components/ui/persistent-drawer.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/chat.ts";

const ArtifactsView = laterComponent(
  async () => (await import("#src/components/workspace/right-workspace/artifacts-view.tsx")).ArtifactsView,
);

type PersistentOutputDrawerProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  label: string;
  description?: string | undefined;
  children: ReactNode;
};

/** A drawer for results. Menus that open inside keep the focus there. */
const PersistentOutputDrawer = (props: PersistentOutputDrawerProps) => (
  <PersistentDrawer {...props} focusScopeId={useId()} />
);

type AgentOutputsDrawerProps = {
  agent: { id: string; name: string };
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

/** What an agent has made, in a window without room for it beside the chat. */
export function AgentOutputsDrawer({ agent, open, onOpenChange }: AgentOutputsDrawerProps) {
  const { t } = useTranslation("chat");
  const [wasOpen, setWasOpen] = useState(open);
  if (open && !wasOpen) setWasOpen(true);
  return (
    <PersistentOutputDrawer
      open={open}
      onOpenChange={onOpenChange}
      label={t("filesHeader.deliverable")}
      description={t("filesHeader.description", { agent: agent.name })}
    >
      {wasOpen && <ArtifactsView agentId={agent.id} />}
    </PersistentOutputDrawer>
  );
}
