import { blockTownActivityResource, occupyTownActivityResource, releaseTownActivityResource } from "../resources.ts";
import { transitionTownActivitySession } from "../sessions.ts";
import { idlePlanForResident } from "./plans.ts";
import { cancelActiveSession, departing, RANDOM_SOURCE, WORK_SOURCE } from "./sessions.ts";
import {
  residentRuntime,
  TOWN_ACTIVITY_HISTORY_LIMIT,
  TOWN_AMBIENT_HOME_DWELL_MS,
  TOWN_AVOIDED_PLACE_MS,
  withResident,
  type TownActivityRuntimeContext,
  type TownActivityRuntimeState,
} from "./state.ts";

// What the scene tells: somebody has arrived, has left, or can't get there.

export interface TownActivityReport {
  state: TownActivityRuntimeState;
  accepted: boolean;
}
const ignored = (state: TownActivityRuntimeState): TownActivityReport => ({ state, accepted: false });

export function residentArrived(
  state: TownActivityRuntimeState,
  context: TownActivityRuntimeContext,
  residentId: string,
  interactionSlotId: string | undefined,
  now: number,
): TownActivityReport {
  const { activeSession: session, activePlan: plan } = residentRuntime(state, residentId);
  const action = session && context.actionsById.get(session.actionId);
  const resident = context.residentsById.get(residentId);
  if (!session || !action || !(session.phase === "approaching" || session.phase === "reserved")) return ignored(state);
  if (interactionSlotId && plan?.interactionSlotId && interactionSlotId !== plan.interactionSlotId)
    return ignored(state);
  if (!resident?.capabilitiesReady || !resident.supportedActions.includes(action.id)) return ignored(state);
  let { resources } = state;
  if (session.resourceId !== undefined) {
    const occupied = occupyTownActivityResource(resources, session.resourceId, residentId);
    if (!occupied.ok) return ignored(cancelActiveSession(state, context, residentId, "resource-lost", now));
    ({ resources } = occupied);
  }
  const arrived = transitionTownActivitySession(session, "arrived", action, now);
  if (!arrived.ok) return ignored(state);
  return {
    accepted: true,
    state: withResident({ ...state, resources }, residentId, {
      activeSession: arrived.session,
      activePlan: plan && { ...plan, phase: "performing" },
    }),
  };
}

export function residentLeft(
  state: TownActivityRuntimeState,
  context: TownActivityRuntimeContext,
  residentId: string,
  now: number,
): TownActivityReport {
  const own = residentRuntime(state, residentId);
  const { activeSession: session, activePlan: plan } = own;
  const action = session && context.actionsById.get(session.actionId);
  if (!session || !action || session.phase !== "leaving") return ignored(state);
  const left = transitionTownActivitySession(session, "left-resource", action, now);
  if (!left.ok) return ignored(state);
  let { resources } = state;
  if (session.resourceId !== undefined) {
    const released = releaseTownActivityResource(resources, session.resourceId, residentId);
    if (!released.ok) return ignored(state);
    ({ resources } = released);
  }
  const isDone = left.session.phase !== "cancelled";
  const newest = <One>(list: readonly One[]) => list.slice(-TOWN_ACTIVITY_HISTORY_LIMIT);
  return {
    accepted: true,
    state: withResident({ ...state, resources }, residentId, {
      activeSession: undefined,
      activePlan: undefined,
      idleAnchor: plan?.destination ?? own.idleAnchor,
      ...(isDone ? { history: newest([...own.history, { actionId: action.id, completedAt: now }]) } : {}),
      ...(session.source === RANDOM_SOURCE ? { ambientReadyAt: now + TOWN_AMBIENT_HOME_DWELL_MS } : {}),
      ...(left.session.phase === "cooldown" ? { cooldowns: newest([...own.cooldowns, left.session]) } : {}),
    }),
  };
}

/**
 * Its way is blocked: the seat is free at once, and it tries another one for a while. To a seat that is shut off nobody
 * goes any more, as long as the office stays as it is.
 */
export function residentWayFailed(
  state: TownActivityRuntimeState,
  context: TownActivityRuntimeContext,
  residentId: string,
  now: number,
  isShut = false,
): TownActivityReport {
  const { activeSession: session, activePlan: plan, avoided } = residentRuntime(state, residentId);
  if (!session || !plan) return ignored(state);
  if (session.phase === "leaving") {
    // It is still there. It tries the floor where everybody may stand; the longest way ends it for good.
    const elsewhere = withResident(state, residentId, { idleAnchor: undefined });
    const { destination } = idlePlanForResident(elsewhere, context, residentId);
    const next = departing(state, context, session);
    const activePlan = { ...residentRuntime(next, residentId).activePlan!, destination };
    return { accepted: true, state: withResident(next, residentId, { activePlan, idleAnchor: destination }) };
  }
  const { resourceId, source, actionId } = session;
  const cancelled = cancelActiveSession(state, context, residentId, "way-failed", now);
  const free =
    isShut && resourceId !== undefined
      ? { ...cancelled, resources: blockTownActivityResource(cancelled.resources, resourceId, "unreachable").resources }
      : cancelled;
  const isOwnIdea = source === RANDOM_SOURCE || source === WORK_SOURCE;
  const missed = [...(plan.excludedFreeActionTargets ?? []), plan.destination].slice(-8);
  return {
    accepted: true,
    state: withResident(free, residentId, {
      ...(resourceId === undefined
        ? {}
        : { avoided: [...avoided, { resourceId, until: now + TOWN_AVOIDED_PLACE_MS }].slice(-8) }),
      // A wish of the user is tried again elsewhere.
      ...(isOwnIdea
        ? {}
        : {
            pending: {
              actionId,
              source,
              requestedAt: now,
              expiresAt: now + TOWN_AVOIDED_PLACE_MS,
              ...(resourceId === undefined ? { excludedFreeActionTargets: missed } : {}),
            },
          }),
    }),
  };
}
