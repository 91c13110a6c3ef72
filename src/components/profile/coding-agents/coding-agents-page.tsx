import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { AgentMoves } from "./agent-moves.tsx";
import { AgentTools } from "./agent-tools.tsx";

/** What the coding agents on this computer and the device have from each other. */
export function CodingAgentsPage() {
  return (
    <SubViewLayout>
      <AgentTools />
      <AgentMoves />
    </SubViewLayout>
  );
}
