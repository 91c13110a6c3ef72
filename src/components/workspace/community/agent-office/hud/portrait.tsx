import { useReducedMotion } from "#src/utils/reduced-motion.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { officeTimeOfDayFromHour } from "../domain/time-of-day.ts";
import { useOfficeHour } from "../office-hour.ts";
import { DispatchPresenceScene3D } from "../presence/presence-scene.tsx";

/** An agent from near, at its desk. */
export function OfficeAgentPortrait({ agent, isActive }: { agent: OfficeAgent; isActive: boolean }) {
  const { darkMode } = officeTimeOfDayFromHour(useOfficeHour());
  const reducedMotion = useReducedMotion();
  const { id, state, toolName, accent } = agent;
  return (
    <div className="h-42 bg-fill">
      <DispatchPresenceScene3D
        agentId={id}
        state={state}
        toolName={toolName}
        accent={accent}
        darkMode={darkMode}
        reducedMotion={reducedMotion}
        isPaused={!isActive}
      />
    </div>
  );
}
