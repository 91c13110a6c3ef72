import { useState } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";

const AgentConfigModal = laterComponent(async () => (await import("./agent-config-modal.tsx")).AgentConfigModal);

/** The window with an agent's settings. It comes with its first use. */
export function AgentSettings() {
  const open = useWorkspaceStore((state) => state.agentConfigModalOpen);
  const [wasOpen, setWasOpen] = useState(open);
  if (open && !wasOpen) setWasOpen(true);
  return wasOpen && <AgentConfigModal />;
}
