import { TOWN_OFFICE_ACTION_DEFINITIONS } from "../activities/actions.ts";
import {
  townAvailableResourcesForCapability,
  townResourceSatisfiesClearance,
  type TownActivityResource,
} from "../activities/resources.ts";

export interface OfficeManualActionCommand {
  /** An action of the office's catalogue. */
  activity: string;
  /** Busy: somebody else is there. Blocked: one can't get there. */
  state: "ready" | "busy" | "blocked";
}
/** In the order of the ring. What doesn't fit comes after "more". */
export const OFFICE_MANUAL_ACTIONS = [
  "coffee",
  "lounge",
  "treadmill",
  "meeting",
  "restroom",
  "workout",
  "barbell",
  "gaming",
  "billiards",
  "basketball",
  "dining",
  "guitar",
  "smoke",
  "phone",
] as const;
export type OfficeManualAction = (typeof OFFICE_MANUAL_ACTIONS)[number];

/** What an agent can be sent to in this office. What there is no furniture for isn't offered. */
export function officeManualActionCommandsForAgent({
  capabilitiesReady,
  resourcesReady,
  supportedActions,
  resources,
}: {
  capabilitiesReady: boolean;
  resourcesReady: boolean;
  supportedActions: readonly string[];
  resources: readonly TownActivityResource[];
}): OfficeManualActionCommand[] {
  if (!capabilitiesReady || !resourcesReady) return [];
  return OFFICE_MANUAL_ACTIONS.flatMap((activity): OfficeManualActionCommand[] => {
    const definition = TOWN_OFFICE_ACTION_DEFINITIONS.find(({ id }) => id === activity);
    if (!definition || !supportedActions.includes(activity)) return [];
    const { requirement } = definition;
    if (requirement.type === "none") return [{ activity, state: "ready" }];
    const { capability, surface, minimumClearance } = requirement;
    const fits = (one: TownActivityResource) =>
      one.surface === surface && townResourceSatisfiesClearance(one, minimumClearance);
    const compatible = resources.filter((one) => one.capability === capability && one.surface === surface);
    if (!compatible.length) return [];
    if (townAvailableResourcesForCapability(resources, capability).some(fits)) return [{ activity, state: "ready" }];
    const isTaken = compatible.some((one) => fits(one) && one.reachable === true && one.status !== "blocked");
    return [{ activity, state: isTaken ? "busy" : "blocked" }];
  });
}
