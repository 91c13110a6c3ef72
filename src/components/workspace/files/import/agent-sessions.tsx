import { useNavigate } from "@tanstack/react-router";
import { useEffect } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { startAgentContextAutoBackup } from "#src/stores/agent-context/start.ts";
import { useAgentContextImportStore } from "#src/stores/agent-context/state.ts";
import { inLibrary } from "#src/utils/device-files/library-address.ts";

const Wizard = laterComponent(async () => (await import("./wizard.tsx")).ContextLibraryImportUi);

/** Keeps the sessions of coding agents backed up while the workspace is open, and brings them over by a dialog. */
export function AgentSessions() {
  const navigate = useNavigate();
  const isOpen = useAgentContextImportStore(({ wizard }) => wizard.open);
  const hasRun = useAgentContextImportStore(({ active }) => active !== null);
  useEffect(() => {
    const scope = startAgentContextAutoBackup();
    return () => scope.end();
  }, []);
  if (!isOpen && !hasRun) return null;
  return <Wizard onBrowse={(path) => void navigate(inLibrary(path))} />;
}
