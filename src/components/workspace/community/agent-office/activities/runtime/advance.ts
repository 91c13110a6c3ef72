import type { TownActionDefinition } from "../actions.ts";
import {
  contextualScore,
  matchingResources,
  nearestResource,
  TOWN_ACTIVITY_SCORING,
  weightedSelection,
} from "../choice.ts";
import { releaseTownActivityResource, type TownActivityResource } from "../resources.ts";
import { performanceEnd, transitionTownActivitySession, type TownActivitySession } from "../sessions.ts";
import {
  beginAmbientAction,
  beginPrioritizedWorkAction,
  beginRequestedAction,
  cancelActiveSession,
  cancelResidentAndLeave,
  departing,
  resolveRuntimeFreeActionTarget,
  WORK_SOURCE,
} from "./sessions.ts";
import {
  residentRuntime,
  TOWN_AMBIENT_RETRY_MS,
  TOWN_LONGEST_WAY_MS,
  withResident,
  type ResidentActivityRuntime,
  type TownActivityRuntimeContext,
  type TownActivityRuntimeResident,
  type TownActivityRuntimeState,
} from "./state.ts";

// The clockwork of the office: what is due happens, who has work goes to a desk, and the others find something to do.

type State = TownActivityRuntimeState;
type Context = TownActivityRuntimeContext;

const isOnTheWay = ({ phase }: TownActivitySession) =>
  phase === "approaching" || phase === "reserved" || phase === "leaving";

/** When something has to happen next, if nobody reports anything before. */
export function nextActivityDeadline(state: State, { residentsById }: Context): number {
  let next = Infinity;
  const at = (time: number | undefined) => {
    if (time !== undefined && time < next) next = time;
  };
  if (!state.resourcesReady) return next;
  for (const [residentId, own] of state.residents) {
    const { activeSession: session, pending } = own;
    if (session) at(isOnTheWay(session) ? session.phaseStartedAt + TOWN_LONGEST_WAY_MS : performanceEnd(session));
    for (const { cooldownUntil } of own.cooldowns) at(cooldownUntil);
    at(pending?.expiresAt);
    if (session) continue;
    for (const { until } of own.avoided) at(until);
    const resident = residentsById.get(residentId);
    if (resident && maySeekPastime(resident, own)) at(own.ambientReadyAt);
  }
  return next;
}

const maySeekPastime = (
  { capabilitiesReady, working, ambientEligible }: TownActivityRuntimeResident,
  { activeSession, pending }: ResidentActivityRuntime,
) => capabilitiesReady && !working && ambientEligible !== false && !activeSession && !pending;

export function advanceActivities(state: State, context: Context, now: number): State {
  if (!state.resourcesReady) return state;
  let next = withoutAbsent(state, context);
  for (const residentId of next.residents.keys()) next = pastDeadlines(next, context, residentId, now);
  const residents = [...context.residentsById.values()].filter(({ capabilitiesReady }) => capabilitiesReady);
  // Work chooses first, and among those who wait for a desk whoever has waited longest.
  const waitingSince = ({ residentId }: TownActivityRuntimeResident) =>
    residentRuntime(next, residentId).pending?.requestedAt ?? now;
  const workers = residents.filter(({ working }) => working);
  if (workers.length > 1) workers.sort((left, right) => waitingSince(left) - waitingSince(right));
  for (const { residentId } of workers) {
    const { activeSession, pending } = residentRuntime(next, residentId);
    const isUnderWay = activeSession?.source === WORK_SOURCE && activeSession.phase !== "leaving";
    if (!isUnderWay && !(activeSession?.phase === "leaving" && pending?.source === WORK_SOURCE))
      next = beginPrioritizedWorkAction(next, context, residentId, now);
  }
  for (const resident of residents) if (!resident.working) next = atLeisure(next, context, resident, now);
  return next;
}

/** Agents that are gone take nothing with them. */
function withoutAbsent(state: State, { residentsById }: Context): State {
  const gone = [...state.residents.keys()].filter((id) => !residentsById.has(id));
  const isNew = residentsById.size + gone.length > state.residents.size;
  if (!gone.length && !isNew) return state;
  const residents = new Map(state.residents);
  let { resources } = state;
  for (const id of gone) {
    const resourceId = residents.get(id)?.activeSession?.resourceId;
    if (resourceId !== undefined) ({ resources } = releaseTownActivityResource(resources, resourceId, id));
    residents.delete(id);
  }
  for (const id of residentsById.keys()) if (!residents.has(id)) residents.set(id, residentRuntime(state, id));
  return { ...state, resources, residents };
}

function pastDeadlines(state: State, context: Context, residentId: string, now: number): State {
  let next = state;
  const own = residentRuntime(state, residentId);
  const { activeSession: session, cooldowns, avoided, pending } = own;
  if (cooldowns.some(({ cooldownUntil }) => (cooldownUntil ?? 0) <= now)) {
    const resting = cooldowns.filter((one) => {
      const action = context.actionsById.get(one.actionId);
      return action && !transitionTownActivitySession(one, "finish-cooldown", action, now).ok;
    });
    next = withResident(next, residentId, { cooldowns: resting });
  }
  if (avoided.some(({ until }) => until <= now))
    next = withResident(next, residentId, { avoided: avoided.filter(({ until }) => until > now) });
  if (pending?.expiresAt !== undefined && pending.expiresAt <= now)
    next = withResident(next, residentId, { pending: undefined });
  if (!session) return next;
  if (isOnTheWay(session)) {
    if (now < session.phaseStartedAt + TOWN_LONGEST_WAY_MS) return next;
    return session.phase === "leaving"
      ? cancelActiveSession(next, context, residentId, "report-lost", now)
      : cancelResidentAndLeave(next, context, residentId, "report-lost", now);
  }
  if (session.phase !== "performing" || now < performanceEnd(session)) return next;
  const resident = context.residentsById.get(residentId);
  const isStillAtWork =
    session.source === WORK_SOURCE &&
    resident?.working &&
    resident.capabilitiesReady &&
    resident.supportedActions.includes(session.actionId);
  if (isStillAtWork) {
    const performUntil = now + Math.max(1, session.performDurationMs);
    return withResident(next, residentId, { activeSession: { ...session, phaseStartedAt: now, performUntil } });
  }
  const action = context.actionsById.get(session.actionId);
  const finished = action && transitionTownActivitySession(session, "finish-performance", action, now);
  return finished?.ok
    ? departing(next, context, finished.session)
    : cancelActiveSession(next, context, residentId, "action-gone", now);
}

function atLeisure(state: State, context: Context, resident: TownActivityRuntimeResident, now: number): State {
  const { residentId } = resident;
  const { pending, activeSession } = residentRuntime(state, residentId);
  if (pending?.source === WORK_SOURCE)
    return atLeisure(
      withResident(state, residentId, { pending: undefined, unavailable: undefined }),
      context,
      resident,
      now,
    );
  if (pending && !activeSession)
    return beginRequestedAction(state, context, residentId, pending.actionId, pending.source, now).state;
  const own = residentRuntime(state, residentId);
  return maySeekPastime(resident, own) && own.ambientReadyAt <= now
    ? beginPastime(state, context, resident, own, now)
    : state;
}

interface PastimeCandidate {
  action: TownActionDefinition;
  resource: TownActivityResource | undefined;
  score: number;
}
/** What it could do now, each at the nearest place: a hundred desks don't make playing a hundred times as likely. */
function possiblePastimes(
  { resources }: State,
  { actions, actionsById }: Context,
  { position, supportedActions, ambientActionWeights, ambientActionQueue }: TownActivityRuntimeResident,
  { history, cooldowns, avoided }: ResidentActivityRuntime,
  now: number,
): PastimeCandidate[] {
  const isResting = (id: string) => cooldowns.some(({ actionId }) => actionId === id);
  const scheduledActionId = ambientActionQueue?.find((id) => !isResting(id));
  return actions.flatMap((action): PastimeCandidate[] => {
    const baseWeight = ambientActionWeights?.[action.id] ?? action.baseWeight;
    if (!(baseWeight > 0) || isResting(action.id) || !supportedActions.includes(action.id)) return [];
    const clear = matchingResources(action, resources).clear.filter(
      ({ id }) => !avoided.some(({ resourceId }) => resourceId === id),
    );
    const resource = nearestResource(clear, position);
    if (action.requirement.type === "resource" && !resource) return [];
    const score = contextualScore(action, resource, {
      history,
      now,
      scoring: TOWN_ACTIVITY_SCORING,
      baseWeight,
      scheduledActionId,
      position,
      matchingCount: clear.length,
      actionsById,
    });
    // Nobody stands about because it likes nothing.
    return [{ action, resource, score: Math.max(0.01, score) }];
  });
}

function beginPastime(
  state: State,
  context: Context,
  resident: TownActivityRuntimeResident,
  own: ResidentActivityRuntime,
  now: number,
): State {
  const { residentId } = resident;
  let candidates = possiblePastimes(state, context, resident, own, now);
  while (candidates.length) {
    const chosen = weightedSelection(candidates, context.random)!;
    const { action, resource } = chosen;
    const freeActionTarget = resource ? undefined : resolveRuntimeFreeActionTarget(state, context, residentId, action);
    const begun = beginAmbientAction(state, context, residentId, { action, resource, freeActionTarget }, now);
    if (begun !== state) return begun;
    candidates = candidates.filter((candidate) => candidate !== chosen);
  }
  return withResident(state, residentId, { ambientReadyAt: now + TOWN_AMBIENT_RETRY_MS });
}
