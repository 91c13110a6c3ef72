import { useReducedMotion } from "#src/utils/reduced-motion.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { useOfficeHour } from "../office-hour.ts";
import { DispatchPresenceScene3D } from "../presence/presence-scene.tsx";

/** An agent from near, at its desk. */
export function OfficeAgentPortrait({ agent, isActive }: { agent: OfficeAgent; isActive: boolean }) {
  const hour = useOfficeHour();
  const reducedMotion = useReducedMotion();
  const { id, characterProfileId, state, toolName, accent } = agent;
  return (
    <div className="h-42 bg-fill">
      <DispatchPresenceScene3D
        agentId={id}
        characterProfileId={characterProfileId}
        state={state}
        toolName={toolName}
        accent={accent}
        hour={hour}
        reducedMotion={reducedMotion}
        isPaused={!isActive}
      />
    </div>
  );
}
