import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { officeAccentForAgent } from "../domain/accents.ts";
import { OFFICE_CHARACTER_PROFILE_IDS } from "../domain/character-profiles.ts";
import type { OfficeAgentState } from "../domain/office-agent.ts";
import { DispatchPresenceScene3D } from "../presence/presence-scene.tsx";

const states: readonly OfficeAgentState[] = ["idle", "thinking", "tool", "replying", "clarify", "done", "error"];

/** The small view of an agent at its desk, in several places at once. */
export function PresenceSpecimen() {
  const [isDark, setDark] = useState(false);
  const [isStill, setStill] = useState(false);
  const [count, setCount] = useState(location.hash.endsWith("one") ? 1 : states.length);
  return (
    <div className="flex h-dvh flex-col gap-4 overflow-auto p-4">
      <div className="flex gap-2">
        <Button size="sm" variant="outline" onClick={() => setDark(!isDark)}>
          {isDark ? "night" : "day"}
        </Button>
        <Button size="sm" variant="outline" onClick={() => setStill(!isStill)}>
          {isStill ? "less motion" : "motion"}
        </Button>
        <Button size="sm" variant="outline" onClick={() => setCount(count ? 0 : 1)}>
          {count ? "close" : "open"}
        </Button>
      </div>
      <div className="flex flex-wrap gap-4">
        {states.slice(0, count).map((state, index) => (
          <figure key={state} className="w-93">
            <div className={`h-42 ${isDark ? "bg-primary" : "bg-fill"}`}>
              <DispatchPresenceScene3D
                agentId={`agent-${index}`}
                state={state}
                accent={officeAccentForAgent(`agent-${index}`)}
                characterProfileId={OFFICE_CHARACTER_PROFILE_IDS[index]!}
                hour={isDark ? 22 : 12.25}
                reducedMotion={isStill}
              />
            </div>
            <figcaption className="text-small">{state}</figcaption>
          </figure>
        ))}
      </div>
    </div>
  );
}
