import { OFFICE_FLOOR_Y } from "../../domain/dimensions.ts";
import type { Point } from "../../domain/geometry.ts";
import type { TownActionDefinition } from "../actions.ts";
import type { TownMovementIntent } from "../movement.ts";
import type { TownActivityResource } from "../resources.ts";
import type { TownActivitySession } from "../sessions.ts";
import {
  IDLE_TOWN_ACTIVITY_PLAN_REVISION,
  residentRuntime,
  SAFE_IDLE_POSITION_COLUMNS,
  SAFE_IDLE_POSITION_SPACING,
  type TownActivityRuntimeContext,
  type TownActivityRuntimeState,
} from "./state.ts";

// Where a figure is to go: to a seat, away from it, or to the floor where it waits.

const WORKSTATION_CAPABILITY = "workstation.typing";
const copy = ({ x, y, z }: Point): Point => ({ x, y, z });

/** Somebody without anything to do stands on free floor: sitting at a desk would look like work. */
export function safeIdlePositionForResident(
  { residentsById, safeOrigins }: Pick<TownActivityRuntimeContext, "residentsById" | "safeOrigins">,
  residentId: string,
): Point {
  const index = Math.max(0, [...residentsById.keys()].indexOf(residentId));
  const count = Math.max(1, safeOrigins.length);
  const origin = safeOrigins[index % count] ??
    residentsById.get(residentId)?.position ?? { x: 0, y: OFFICE_FLOOR_Y, z: 0 };
  const place = Math.floor(index / count);
  const column = place % SAFE_IDLE_POSITION_COLUMNS;
  const row = Math.floor(place / SAFE_IDLE_POSITION_COLUMNS);
  const offset = Math.ceil(column / 2) * (column % 2 ? -1 : 1);
  return {
    x: origin.x + offset * SAFE_IDLE_POSITION_SPACING,
    y: OFFICE_FLOOR_Y,
    z: origin.z - row * SAFE_IDLE_POSITION_SPACING,
  };
}

/** Beside its own desk, so that a large team doesn't gather in one corner. */
function waitingPlaceOf(
  state: TownActivityRuntimeState,
  context: TownActivityRuntimeContext,
  residentId: string,
): Point {
  const { deskIndex } = context.residentsById.get(residentId) ?? {};
  const desks = state.resources.filter(({ capability }) => capability === WORKSTATION_CAPABILITY);
  const own = deskIndex === undefined ? undefined : desks[deskIndex];
  return own ? copy(own.approach) : safeIdlePositionForResident(context, residentId);
}

export function idlePlanForResident(
  state: TownActivityRuntimeState,
  context: TownActivityRuntimeContext,
  residentId: string,
): TownMovementIntent {
  const { idleAnchor } = residentRuntime(state, residentId);
  return {
    sourceAgentId: residentId,
    activity: "idle",
    destination: idleAnchor ? copy(idleAnchor) : waitingPlaceOf(state, context, residentId),
    revision: IDLE_TOWN_ACTIVITY_PLAN_REVISION,
    arrivalRotationY: 0,
    phase: "idle",
    ...(idleAnchor ? {} : { provisionalInitialPlacement: true }),
  };
}

export function idleDeparturePlan(
  state: TownActivityRuntimeState,
  context: TownActivityRuntimeContext,
  { id, residentId, source, resourceId }: TownActivitySession,
): TownMovementIntent {
  const resource = state.resources.find((one) => one.id === resourceId);
  const anchor = resource?.approach ?? residentRuntime(state, residentId).idleAnchor;
  return {
    sourceAgentId: residentId,
    activity: "idle",
    destination: anchor ? copy(anchor) : safeIdlePositionForResident(context, residentId),
    revision: state.nextSequence,
    phase: "leaving",
    source,
    sessionId: id,
    navigationFailurePolicy: "report-failure",
    ...(resource ? { resourceId: resource.id, arrivalRotationY: resource.rotationY } : {}),
  };
}

export function planForActivityTarget(
  { id, residentId, source }: TownActivitySession,
  action: TownActionDefinition,
  target: { resource?: TownActivityResource | undefined; freeActionTarget?: Point | undefined; position: Point },
  revision: number,
  excludedFreeActionTargets: readonly Point[] = [],
): TownMovementIntent {
  const { resource, freeActionTarget, position } = target;
  return {
    sourceAgentId: residentId,
    activity: action.activity,
    destination: copy(resource?.destination ?? freeActionTarget ?? position),
    revision,
    phase: "approaching",
    actionId: action.id,
    animationId: action.animationId,
    source,
    sessionId: id,
    navigationFailurePolicy: "report-failure",
    ...(resource
      ? {
          resourceId: resource.id,
          interactionSlotId: resource.id,
          reservationGroup: resource.reservationGroup ?? resource.id,
          arrivalRotationY: resource.rotationY,
          surfaceArrival: {
            approach: copy(resource.approach),
            rotationY: resource.rotationY,
            style: resource.surface,
            ...(resource.transitionMode ? { transitionMode: resource.transitionMode } : {}),
          },
        }
      : {}),
    ...(excludedFreeActionTargets.length ? { excludedFreeActionTargets } : {}),
  };
}
