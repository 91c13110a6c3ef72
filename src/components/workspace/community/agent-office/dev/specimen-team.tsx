import { Button } from "#src/components/ui/button.tsx";
import { beginOfficeEvent } from "../activities/event-schedule.ts";
import { OFFICE_RANDOM_EVENTS } from "../activities/events.ts";
import { officeAccentForAgent } from "../domain/accents.ts";
import { officeCharacterProfilesForTeam } from "../domain/character-profiles.ts";
import type { OfficeAgent, OfficeAgentState } from "../domain/office-agent.ts";
import { officeRoomLayout } from "../domain/room-layout.ts";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";

const names = ["Tolv", "Scout", "Keeper", "Ledger", "Chef", "Tutor"];

/** Every state in which an agent can be; all but the first are work. */
export const agentStates: readonly OfficeAgentState[] = [
  "idle",
  "thinking",
  "tool",
  "replying",
  "clarify",
  "done",
  "error",
];

/** So many agents at work, each in another state, and the others idle. */
export const stateAtWork = (index: number, working: number): OfficeAgentState =>
  index < working ? agentStates[1 + (index % (agentStates.length - 1))]! : "idle";

/** A team that needs no account. */
export const specimenTeam = (
  count: number,
  doing: (index: number) => Pick<OfficeAgent, "state" | "toolName">,
): OfficeAgent[] => {
  const characters = officeCharacterProfilesForTeam(Array.from({ length: count }, (_, index) => `agent-${index}`));
  return Array.from({ length: count }, (_, index) => {
    const id = `agent-${index}`;
    const name = names[index] ?? `Agent ${index + 1}`;
    const accent = officeAccentForAgent(id);
    return { id, name, avatar: "", accent, characterProfileId: characters.get(id)!, deskIndex: index, ...doing(index) };
  });
};

/** A press begins one of the small events. */
export const EventButtons = ({ scene, stationCount }: { scene: TownSceneAdapter | null; stationCount: number }) =>
  OFFICE_RANDOM_EVENTS.map((event) => (
    <Button
      key={event.id}
      size="sm"
      variant="ghost"
      onClick={() => {
        const options = { agents: [], room: officeRoomLayout(stationCount), random: () => 0 };
        scene?.setEvent(beginOfficeEvent(event, options, scene.clock.now()));
      }}
    >
      {event.id}
    </Button>
  ));
