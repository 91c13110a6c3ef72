import type { Point } from "../../domain/geometry.ts";
import type { TownLayout } from "../../domain/layout-record.ts";
import { byText } from "../../domain/stable-unit.ts";
import type { TownActionCatalog, TownActionDefinition } from "../actions.ts";
import type { TownActionResolution, TownActivityHistoryEntry } from "../choice.ts";
import type { TownFreeActionTargetResolver } from "../free-targets.ts";
import type { TownMovementIntent } from "../movement.ts";
import type { TownActivityResources } from "../resources.ts";
import type { TownActivitySession } from "../sessions.ts";

// What every figure is doing with the furniture. Each change gives a new state; nobody changes one in place.

export interface TownActivityRuntimeState {
  /** By agent id. */
  residents: ReadonlyMap<string, ResidentActivityRuntime>;
  resources: TownActivityResources;
  /** The places of the present layout are known, and whether one can walk there. */
  resourcesReady: boolean;
  resourceProjectionRevision: number;
  layoutKey: string;
  plannedResidentRosterKey: string;
  /** Numbers sessions and plans. */
  nextSequence: number;
}
export interface ResidentActivityRuntime {
  activeSession?: TownActivitySession | undefined;
  activePlan?: TownMovementIntent | undefined;
  history: readonly TownActivityHistoryEntry[];
  /** What it has done lately and doesn't want again yet. */
  cooldowns: readonly TownActivitySession[];
  idleAnchor?: Point | undefined;
  ambientReadyAt: number;
  unavailable?:
    | { residentId: string; source: string; requestedAt: number; resolution: TownActionResolution }
    | undefined;
  pending?: TownPendingRequest | undefined;
  /** Places to which its way failed, until then. */
  avoided: readonly { resourceId: string; until: number }[];
}
export interface TownPendingRequest {
  actionId: string;
  source: string;
  requestedAt: number;
  expiresAt?: number;
  excludedFreeActionTargets?: readonly Point[];
}

/** A figure as the scene and the roster know it. */
export interface TownActivityRuntimeResident {
  residentId: string;
  capabilitiesReady: boolean;
  working: boolean;
  ambientEligible?: boolean;
  position: Point;
  deskIndex?: number | undefined;
  supportedActions: readonly string[];
  ambientActionWeights?: Readonly<Record<string, number>> | undefined;
  ambientActionQueue?: readonly string[] | undefined;
}
export interface TownActivityRuntimeContext {
  actions: TownActionCatalog;
  actionsById: ReadonlyMap<string, TownActionDefinition>;
  residentsById: ReadonlyMap<string, TownActivityRuntimeResident>;
  random: () => number;
  resolveFreeActionTarget: TownFreeActionTargetResolver;
  /** Floor where those who have nothing to do may stand. */
  safeOrigins: readonly Point[];
}

export const TOWN_AMBIENT_HOME_DWELL_MS = 12_000;
export const TOWN_AMBIENT_RETRY_MS = 10_000;
export const TOWN_ACTIVITY_HISTORY_LIMIT = 24;
export const SAFE_IDLE_POSITION_COLUMNS = 5;
export const SAFE_IDLE_POSITION_SPACING = 0.9;
export const IDLE_TOWN_ACTIVITY_PLAN_REVISION = 0;
/** No way through the office takes longer. Who hasn't reported by then has lost the report, or itself. */
export const TOWN_LONGEST_WAY_MS = 150_000;
export const TOWN_AVOIDED_PLACE_MS = 60_000;

export const initialActivityState: TownActivityRuntimeState = {
  residents: new Map(),
  resources: [],
  resourcesReady: false,
  resourceProjectionRevision: 0,
  layoutKey: "",
  plannedResidentRosterKey: "",
  nextSequence: 1,
};
const newcomer: ResidentActivityRuntime = { history: [], cooldowns: [], ambientReadyAt: 0, avoided: [] };
export const residentRuntime = (state: TownActivityRuntimeState, residentId: string): ResidentActivityRuntime =>
  state.residents.get(residentId) ?? newcomer;

export const withResident = (
  state: TownActivityRuntimeState,
  residentId: string,
  change: Partial<ResidentActivityRuntime>,
): TownActivityRuntimeState => ({
  ...state,
  residents: new Map(state.residents).set(residentId, { ...residentRuntime(state, residentId), ...change }),
});

export const layoutResourceKey = ({ id, revision, objects }: Pick<TownLayout, "id" | "revision" | "objects">): string =>
  `${id}:${revision}:${objects
    .map(({ id: objectId, definitionId, position: { x, y, z }, rotationY, scale }) =>
      [objectId, definitionId, x, y, z, rotationY, scale?.x ?? "", scale?.y ?? "", scale?.z ?? ""].join(":"),
    )
    .join("|")}`;

export const residentInputKey = (residents: readonly TownActivityRuntimeResident[]): string =>
  residents
    .map((resident) => {
      const { x, y, z } = resident.position;
      const weights = Object.entries(resident.ambientActionWeights ?? {})
        .sort(([left], [right]) => byText(left, right))
        .map(([actionId, weight]) => `${actionId}=${weight}`);
      return [
        resident.residentId,
        Number(resident.capabilitiesReady),
        Number(resident.working),
        Number(resident.ambientEligible !== false),
        x,
        y,
        z,
        resident.deskIndex ?? "",
        resident.supportedActions.join(","),
        weights.join(","),
        resident.ambientActionQueue?.join(",") ?? "",
      ].join(":");
    })
    .join("|");
