import type { Point } from "../../domain/geometry.ts";
import { byText } from "../../domain/stable-unit.ts";
import { WORK_ACTION_ID, YIELD_TO_WORK_TAG, type TownActionDefinition } from "../actions.ts";
import { resolveTownRequestedAction, type TownActionResolution } from "../choice.ts";
import { townPlanarDistance } from "../free-targets.ts";
import {
  clearTownActivityResourceReservations,
  occupyTownActivityResource,
  releaseTownActivityResource,
  reserveTownActivityResource,
} from "../resources.ts";
import type { TownActivityResource } from "../resources.ts";
import type { TownMovementIntent } from "../movement.ts";
import { createTownActivitySession, transitionTownActivitySession, type TownActivitySession } from "../sessions.ts";
import { idleDeparturePlan, planForActivityTarget } from "./plans.ts";
import {
  residentRuntime,
  withResident,
  type TownActivityRuntimeContext,
  type TownActivityRuntimeState,
  type TownPendingRequest,
} from "./state.ts";

// How sessions begin and end. Each operation gives the same state back when nothing applies.

type State = TownActivityRuntimeState;
type Context = TownActivityRuntimeContext;

const copy = ({ x, y, z }: Point): Point => ({ x, y, z });

export const RANDOM_SOURCE = "random";
export const WORK_SOURCE = "work";

const isLeaving = (session: TownActivitySession | undefined) => session?.phase === "leaving";
/** Work interrupts everything but work, a wish only pastimes. Who is on its way out is let out first. */
const mayInterrupt = (source: string, session: TownActivitySession) =>
  !isLeaving(session) &&
  (source === WORK_SOURCE
    ? session.source !== WORK_SOURCE
    : source !== RANDOM_SOURCE && session.source === RANDOM_SOURCE);

export interface ReadyAction {
  action: TownActionDefinition;
  resource?: TownActivityResource | undefined;
  freeActionTarget?: Point | undefined;
  excludedFreeActionTargets?: readonly Point[] | undefined;
}
export function beginReadyAction(
  state: State,
  context: Context,
  residentId: string,
  source: string,
  { action, resource, freeActionTarget, excludedFreeActionTargets }: ReadyAction,
  now: number,
): State {
  const resident = context.residentsById.get(residentId);
  if (!resident?.capabilitiesReady || !resident.supportedActions.includes(action.id)) return state;
  if (action.requirement.type === "resource" ? !resource : !freeActionTarget) return state;
  let { resources } = state;
  if (resource) {
    const reserved = reserveTownActivityResource(resources, resource.id, residentId, false);
    if (!reserved.ok) return state;
    ({ resources } = reserved);
  }
  const sequence = state.nextSequence;
  const created = createTownActivitySession(
    `town-activity:${residentId}:${sequence}`,
    residentId,
    action,
    source,
    resource?.id,
    now,
    context.random,
  );
  const begun = transitionTownActivitySession(created, "begin-approach", action, now);
  if (!begun.ok) return state;
  const { position } = resident;
  const activePlan = planForActivityTarget(
    begun.session,
    action,
    { resource, freeActionTarget, position },
    sequence,
    excludedFreeActionTargets,
  );
  return withResident({ ...state, resources, nextSequence: sequence + 1 }, residentId, {
    activeSession: begun.session,
    activePlan,
    unavailable: undefined,
    pending: undefined,
  });
}

export const beginAmbientAction = (
  state: State,
  context: Context,
  residentId: string,
  ready: ReadyAction,
  now: number,
): State => beginReadyAction(state, context, residentId, RANDOM_SOURCE, ready, now);

export function cancelActiveSession(
  state: State,
  context: Context,
  residentId: string,
  reason: string,
  now: number,
): State {
  const { activeSession } = residentRuntime(state, residentId);
  if (!activeSession) return state;
  const { actionId, resourceId } = activeSession;
  const action = context.actionsById.get(actionId);
  if (action && !transitionTownActivitySession(activeSession, { type: "cancel", reason }, action, now).ok) return state;
  const resources =
    resourceId === undefined
      ? state.resources
      : releaseTownActivityResource(state.resources, resourceId, residentId).resources;
  return withResident({ ...state, resources }, residentId, { activeSession: undefined, activePlan: undefined });
}

export function cancelResidentAndLeave(
  state: State,
  context: Context,
  residentId: string,
  reason: string,
  now: number,
): State {
  const cleared = { unavailable: undefined, pending: undefined };
  const { activeSession } = residentRuntime(state, residentId);
  const action = activeSession && context.actionsById.get(activeSession.actionId);
  if (!activeSession || !action)
    return withResident(cancelActiveSession(state, context, residentId, reason, now), residentId, cleared);
  if (isLeaving(activeSession)) return withResident(state, residentId, cleared);
  const left = transitionTownActivitySession(activeSession, { type: "cancel-and-leave", reason }, action, now);
  return left.ok ? departing(state, context, left.session, cleared) : state;
}

/** The figure stands up and walks off. Its seat stays taken until it reports that it is gone. */
export function departing(
  state: State,
  context: Context,
  session: TownActivitySession,
  more: { unavailable?: undefined; pending?: undefined } = {},
): State {
  const activePlan = idleDeparturePlan(state, context, session);
  return withResident({ ...state, nextSequence: state.nextSequence + 1 }, session.residentId, {
    activeSession: session,
    activePlan,
    idleAnchor: activePlan.destination,
    ...more,
  });
}

/** Kept as it was while it is the same wish: asking again must not make it wait for ever. */
function waiting(
  state: State,
  residentId: string,
  source: string,
  resolution: TownActionResolution,
  now: number,
  isPending: boolean,
): State {
  const own = residentRuntime(state, residentId);
  const { requestedActionId: actionId, maximumWaitMs } = resolution;
  const known = own.pending?.actionId === actionId && own.pending.source === source ? own.pending : undefined;
  const fresh: TownPendingRequest = {
    actionId,
    source,
    requestedAt: now,
    ...(maximumWaitMs === undefined ? {} : { expiresAt: now + maximumWaitMs }),
  };
  if (known && isPending && own.unavailable?.resolution.reason === resolution.reason) return state;
  return withResident(state, residentId, {
    unavailable: { residentId, source, requestedAt: now, resolution },
    pending: isPending ? (known ?? fresh) : undefined,
  });
}

const unavailableWhileActive = (requestedActionId: string, action: TownActionDefinition | undefined) =>
  ({ status: "wait", requestedActionId, ...(action ? { action } : {}) }) satisfies TownActionResolution;

/** Somewhere on the floor that nobody is at, or on the way to. */
export function resolveRuntimeFreeActionTarget(
  state: State,
  { residentsById, resolveFreeActionTarget }: Context,
  residentId: string,
  action: TownActionDefinition,
  excludedTargets: readonly Point[] = [],
): Point | undefined {
  const resident = residentsById.get(residentId);
  if (!resident) return undefined;
  const others = [...residentsById.values()].filter((other) => other.residentId !== residentId);
  try {
    return resolveFreeActionTarget({
      action,
      origin: resident.position,
      otherResidentPositions: others.map(({ position }) => position),
      activePlanTargets: others.flatMap((other) => {
        const { activePlan } = residentRuntime(state, other.residentId);
        return activePlan ? [activePlan.destination] : [];
      }),
      excludedTargets,
    });
  } catch {
    return undefined;
  }
}

export function beginRequestedAction(
  state: State,
  context: Context,
  residentId: string,
  actionId: string,
  source: string,
  now: number,
): { state: State; resolution: TownActionResolution } {
  const resident = context.residentsById.get(residentId);
  if (!resident) return { state, resolution: { status: "unsupported", requestedActionId: actionId } };
  const { activeSession, pending, avoided } = residentRuntime(state, residentId);
  if (activeSession && !mayInterrupt(source, activeSession)) {
    const resolution = unavailableWhileActive(actionId, context.actionsById.get(actionId));
    return { state: waiting(state, residentId, source, resolution, now, true), resolution };
  }
  const free = activeSession ? cancelActiveSession(state, context, residentId, `interrupted-by-${source}`, now) : state;
  const excluded = pending?.actionId === actionId && pending.source === source ? pending.excludedFreeActionTargets : [];
  const isAvoided = (id: string) => avoided.some(({ resourceId, until }) => resourceId === id && until > now);
  const resolution = resolveTownRequestedAction(
    actionId,
    resident,
    context.actions,
    // A place to which the way has just failed counts as taken.
    avoided.length
      ? free.resources.map((one) => (isAvoided(one.id) ? { ...one, reachable: false as const } : one))
      : free.resources,
    (action) => resolveRuntimeFreeActionTarget(free, context, residentId, action, excluded),
  );
  const { status, action, resource, freeActionTarget } = resolution;
  if (status === "ready" && action) {
    const ready = { action, resource, freeActionTarget, excludedFreeActionTargets: excluded };
    return { state: beginReadyAction(free, context, residentId, source, ready, now), resolution };
  }
  return { state: waiting(free, residentId, source, resolution, now, status === "wait"), resolution };
}

/** The figure gives up its pastime; the work begins when it has left. */
export function deferWorkUntilActivityDeparture(
  state: State,
  context: Context,
  residentId: string,
  actionId: string,
  now: number,
): State {
  const left = cancelResidentAndLeave(state, context, residentId, "interrupted-by-work", now);
  if (!isLeaving(residentRuntime(left, residentId).activeSession)) return left;
  const resolution = unavailableWhileActive(actionId, context.actionsById.get(actionId));
  return waiting(left, residentId, WORK_SOURCE, resolution, now, true);
}

/** Every workstation is taken: the nearest player leaves, and only that one. */
export function preemptGamingWorkstationForWork(
  state: State,
  context: Context,
  residentId: string,
  actionId: string,
  now: number,
): State {
  const worker = context.residentsById.get(residentId);
  const requirement = context.actionsById.get(actionId)?.requirement;
  if (!worker || requirement?.type !== "resource") return state;
  const reason = `preempted-by-work:${residentId}`;
  const running = [...state.residents.values()].flatMap(({ activeSession }) => activeSession ?? []);
  if (running.some((session) => isLeaving(session) && session.cancellationReason === reason)) return state;
  const players = running.flatMap((session) => {
    const resource = state.resources.find(({ id }) => id === session.resourceId);
    const isPlayer =
      resource?.capability === requirement.capability &&
      session.source === RANDOM_SOURCE &&
      !isLeaving(session) &&
      session.residentId !== residentId &&
      context.residentsById.get(session.residentId)?.working !== true &&
      context.actionsById.get(session.actionId)?.tags.includes(YIELD_TO_WORK_TAG);
    return isPlayer ? [{ session, resource, far: townPlanarDistance(resource.approach, worker.position) }] : [];
  });
  const [nearest] = players.sort((left, right) => left.far - right.far || byText(left.resource.id, right.resource.id));
  return nearest ? cancelResidentAndLeave(state, context, nearest.session.residentId, reason, now) : state;
}

export function beginPrioritizedWorkAction(
  state: State,
  context: Context,
  residentId: string,
  now: number,
  actionId = WORK_ACTION_ID,
): State {
  const { activeSession } = residentRuntime(state, residentId);
  const isAtLeisure = activeSession && activeSession.source !== WORK_SOURCE && !isLeaving(activeSession);
  if (isAtLeisure && context.actionsById.has(actionId)) {
    const deferred = deferWorkUntilActivityDeparture(state, context, residentId, actionId, now);
    if (isLeaving(residentRuntime(deferred, residentId).activeSession)) return deferred;
  }
  const { state: next, resolution } = beginRequestedAction(state, context, residentId, actionId, WORK_SOURCE, now);
  return resolution.status === "wait" && resolution.reason === "resource-unavailable"
    ? preemptGamingWorkstationForWork(next, context, residentId, actionId, now)
    : next;
}

/** New furniture: nobody holds a seat any more, and all look for something anew. What they have done stays known. */
export const resetRuntimeForResourceProjection = (state: State, layoutKey: string): State => ({
  ...state,
  resources: clearTownActivityResourceReservations(state.resources).resources,
  resourcesReady: false,
  resourceProjectionRevision: state.resourceProjectionRevision + 1,
  layoutKey,
  plannedResidentRosterKey: "",
  residents: new Map(
    [...state.residents].map(([id, { history, ambientReadyAt }]) => [
      id,
      { history, ambientReadyAt, cooldowns: [], avoided: [] },
    ]),
  ),
});

/**
 * Who uses a place that is still there goes on with it, also where it has moved, so nobody gets up because a colleague
 * has come. The others look for something else.
 */
export function moveIntoOffice(
  state: State,
  context: Context,
  layoutKey: string,
  resources: State["resources"],
): State {
  let next: State = { ...resetRuntimeForResourceProjection(state, layoutKey), resources, resourcesReady: true };
  for (const [id, { activeSession: session, activePlan: plan, pending, cooldowns }] of state.residents) {
    next = withResident(next, id, { pending, cooldowns });
    if (!session || !plan || !context.residentsById.has(id)) continue;
    const { resourceId, phase } = session;
    if (resourceId === undefined) {
      const action = context.actionsById.get(session.actionId);
      const isFree =
        phase === "leaving" ||
        (action && resolveRuntimeFreeActionTarget(state, stayingAt(context, id, plan.destination), id, action));
      if (isFree) next = withResident(next, id, { activeSession: session, activePlan: plan });
      continue;
    }
    const before = state.resources.find((one) => one.id === resourceId);
    const now = resources.find((one) => one.id === resourceId);
    if (now?.capability !== before?.capability || now?.surface !== before?.surface) continue;
    const reserved = reserveTownActivityResource(next.resources, resourceId, id, false);
    if (!reserved.ok) continue;
    const taken = phase === "performing" ? occupyTownActivityResource(reserved.resources, resourceId, id) : reserved;
    next = withResident({ ...next, resources: taken.resources }, id, {
      activeSession: session,
      activePlan: inPlaceOf(plan, reserved.resource),
    });
  }
  return next;
}

const stayingAt = (context: Context, residentId: string, position: Point): Context => ({
  ...context,
  residentsById: new Map(context.residentsById).set(residentId, {
    ...context.residentsById.get(residentId)!,
    position,
  }),
});
const inPlaceOf = (plan: TownMovementIntent, { destination, approach, rotationY }: TownActivityResource) => ({
  ...plan,
  destination: copy(plan.phase === "leaving" ? approach : destination),
  arrivalRotationY: rotationY,
  ...(plan.surfaceArrival ? { surfaceArrival: { ...plan.surfaceArrival, approach: copy(approach), rotationY } } : {}),
});
