import { exportNavMesh } from "@recast-navigation/core";
import { generateSoloNavMesh } from "@recast-navigation/generators";
import { randomFrom, type Random } from "#shared/random.ts";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { projectTownLayout, type TownSpatialProjection } from "../application/projection.ts";
import { safeOriginsOf } from "../layouts/unreachable.ts";
import { STRAIGHT_WAYS, Walkers } from "../walking/walkers.ts";
import { type TownWays, waysOf } from "../walking/ways.ts";
import { navigationCells, townWalkableAreas, walkableTriangles } from "../navigation/walkable.ts";
import { OFFICE_FLOOR_Y } from "../domain/dimensions.ts";
import type { Point } from "../domain/geometry.ts";
import { watching } from "./watching.ts";
import type { TownLayout, TownLayoutObject } from "../domain/layout-record.ts";
import { officePersonalitiesForAgents, type OfficePersonality } from "../domain/personalities.ts";
import { officeRoomLayout } from "../domain/room-layout.ts";
import type { OfficeAgentState } from "../domain/office-agent.ts";
import { TOWN_OFFICE_ACTIONS, WORK_ACTION_ID } from "../activities/actions.ts";
import { matchingResources } from "../activities/choice.ts";
import { createTownFreeActionTargetResolver } from "../activities/free-targets.ts";
import { TOWN_ACTIVITY_CYCLE_DURATION_MS } from "../activities/planner.ts";
import { activityResidents, type ActivityAgent } from "../activities/residents.ts";
import { projectTownActivityResources } from "../activities/resources.ts";
import { advanceActivities, nextActivityDeadline } from "../activities/runtime/advance.ts";
import type { TownMovementIntent } from "../activities/movement.ts";
import { idlePlanForResident } from "../activities/runtime/plans.ts";
import { residentArrived, residentLeft, residentWayFailed } from "../activities/runtime/reports.ts";
import { moveIntoOffice } from "../activities/runtime/sessions.ts";
import {
  initialActivityState,
  layoutResourceKey,
  TOWN_ACTIVITY_HISTORY_LIMIT,
  TOWN_LONGEST_WAY_MS,
  type TownActivityRuntimeContext,
  type TownActivityRuntimeResident,
  type TownActivityRuntimeState,
} from "../activities/runtime/state.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export interface Days {
  agents: number;
  days: number;
  seed: number;
  /** Lost reports, blocked ways, moved furniture, agents that come and go. */
  isRough: boolean;
  /** Furniture beside what every office has. */
  more?: readonly string[];
  pieces?: readonly TownLayoutObject[];
  /** With these everybody walks on real floor, and is looked at every second. */
  findWays?: (world: TownSpatialProjection) => TownWays;
  /** Nobody knows beforehand which seats are shut off. */
  isBlind?: boolean;
}

/** Without a worker: here nobody waits for a picture. */
export function findWaysAtOnce({ room, spatialObjects, noTargetZones }: TownSpatialProjection): TownWays {
  const { grounds, obstacles } = townWalkableAreas(room, spatialObjects);
  const { positions, indices } = walkableTriangles(grounds, obstacles);
  const { success, navMesh } = generateSoloNavMesh(positions, indices, navigationCells());
  if (!success) throw new Error("The office has no floor");
  const mesh = exportNavMesh(navMesh);
  navMesh.destroy();
  return waysOf(mesh, noTargetZones);
}

/** The office in fast motion: from one thing that happens to the next, and after each a look at everybody. */
export function live({ agents: count, days, seed, isRough, more = [], pieces = [], findWays, isBlind = false }: Days) {
  const below: Random = randomFrom(seed);
  const chance = () => below(1_000_000) / 1_000_000;
  const room = officeRoomLayout(Math.max(6, count));
  const usual = townDefaultLayoutV1(Math.max(6, count));
  const whole = {
    ...usual,
    objects: [
      ...usual.objects,
      ...pieces,
      // In a row on the lawn: nobody asks here how one gets there.
      ...more.map((definitionId, index) => ({
        id: definitionId,
        definitionId,
        position: { x: 6 * index, y: 0, z: 40 },
        rotationY: 0,
      })),
    ],
  };
  const safeOrigins = safeOriginsOf(room);
  const walkers = new Walkers();
  const agents: (ActivityAgent & { state: OfficeAgentState })[] = Array.from({ length: count }, (_, index) => ({
    id: `agent-${index}`,
    state: "idle",
    deskIndex: index,
  }));
  const working = new Set<string>();
  const away = new Set<string>();
  let now = 0;
  let state: TownActivityRuntimeState = initialActivityState;
  let context = { actions: TOWN_OFFICE_ACTIONS } as TownActivityRuntimeContext;
  let personalities = new Map<string, OfficePersonality>();
  const done = new Map<string, string[]>();
  const sinceIdle = new Map<string, number>();
  const sinceWork = new Map<string, number>();
  const faults: string[] = [];
  let ways: TownWays | undefined;
  let watch: ReturnType<typeof watching> | undefined;

  const furnish = (layout: TownLayout) => {
    const world = projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room });
    const before = ways;
    ways = findWays?.(world);
    watch = ways && watching(world, ways, faults, isRough ? TOWN_LONGEST_WAY_MS : MINUTE);
    walkers.setWays(ways ?? STRAIGHT_WAYS, world.interactionSlots, now);
    before?.dispose();
    const navigation = {
      resolveReachablePoint: (request: { origins: readonly Point[]; candidates: readonly Point[] }) =>
        ways ? ways.resolveReachablePoint(request) : request.candidates[0],
    };
    const resolveFreeActionTarget = createTownFreeActionTargetResolver({
      layout,
      catalog: OFFICE_FURNITURE_CATALOG,
      safeOrigins,
      navigation,
    });
    context = {
      ...context,
      actionsById: new Map(TOWN_OFFICE_ACTIONS.map((action) => [action.id, action])),
      random: chance,
      safeOrigins,
      resolveFreeActionTarget,
    };
    const resources = projectTownActivityResources({ layout, catalog: OFFICE_FURNITURE_CATALOG });
    const looked = resources.map((one) => {
      const reachable = isBlind || (ways?.isReachable(safeOrigins, one.approach) ?? true);
      return { ...one, reachable, ...(reachable ? {} : { status: "blocked" as const }) };
    });
    state = moveIntoOffice(state, context, layoutResourceKey(layout), looked);
  };
  const greet = () => {
    const day = `day-${Math.floor(now / DAY)}`;
    if (personalities.values().next().value?.dayKey !== day)
      personalities = officePersonalitiesForAgents(
        agents.map(({ id }) => id),
        day,
      );
    const here = agents
      .filter(({ id }) => !away.has(id))
      .map((agent): ActivityAgent => ({
        ...agent,
        state: working.has(agent.id) ? "thinking" : "idle",
        personality: personalities.get(agent.id)!,
      }));
    const inputs = activityResidents(here, {
      actions: TOWN_OFFICE_ACTIONS,
      cycle: Math.floor(now / TOWN_ACTIVITY_CYCLE_DURATION_MS),
      meetingRooms: room.meetingRoomCount,
      positionOf: () => safeOrigins[0]!,
    });
    context.residentsById = new Map(
      inputs.map((input): [string, TownActivityRuntimeResident] => [
        input.residentId,
        {
          ...input,
          get position() {
            return walkers.stanceOf(input.residentId, now) ?? safeOrigins[0]!;
          },
        },
      ]),
    );
  };
  const followed = new Map<string, unknown>();
  const plans = new Map<string, TownMovementIntent>();
  const follow = () => {
    for (const id of plans.keys()) if (!context.residentsById.has(id)) plans.delete(id);
    for (const id of context.residentsById.keys()) {
      const own = state.residents.get(id);
      if (plans.has(id) && followed.get(id) === own) continue;
      followed.set(id, own);
      plans.set(id, own?.activePlan ?? idlePlanForResident(state, context, id));
      if (own?.activeSession?.source === "work") sinceWork.delete(id);
      if (own?.activeSession) sinceIdle.delete(id);
      else if (!sinceIdle.has(id)) sinceIdle.set(id, now);
    }
    walkers.follow(plans, now);
  };
  const look = () => {
    const holders = new Map<string, string>();
    for (const { id, reservedBy } of state.resources) {
      if (reservedBy === null) continue;
      const session = state.residents.get(reservedBy)?.activeSession;
      if (session?.resourceId !== id) faults.push(`${now}: ${id} is held by ${reservedBy}, who does something else`);
    }
    for (const [id, own] of state.residents) {
      const { activeSession: session, history, cooldowns, avoided } = own;
      if (session?.resourceId) {
        const other = holders.get(session.resourceId);
        if (other) faults.push(`${now}: ${id} and ${other} share ${session.resourceId}`);
        holders.set(session.resourceId, id);
        if (session.phase !== "performing" && now - session.phaseStartedAt > TOWN_LONGEST_WAY_MS + 1)
          faults.push(`${now}: ${session.resourceId} waits for ${id} for ever`);
      }
      if (Math.max(history.length, cooldowns.length, avoided.length) > TOWN_ACTIVITY_HISTORY_LIMIT)
        faults.push(`${now}: ${id} remembers too much`);
      if (working.has(id)) sinceIdle.delete(id);
      if (now - (sinceIdle.get(id) ?? now) > 3 * TOWN_ACTIVITY_CYCLE_DURATION_MS)
        faults.push(`${now}: ${id} has done nothing for ${(now - sinceIdle.get(id)!) / SECOND} s`);
      const isAtWork = session?.source === "work" && session.phase !== "leaving";
      if (!working.has(id) || isAtWork) sinceWork.delete(id);
      else sinceWork.set(id, sinceWork.get(id) ?? now);
      const waited = now - (sinceWork.get(id) ?? now);
      const desk = context.actionsById.get(WORK_ACTION_ID)!;
      if (waited > 2 * TOWN_LONGEST_WAY_MS && matchingResources(desk, state.resources).clear.length)
        faults.push(`${now}: ${id} has waited ${waited / SECOND} s for one of the free desks`);
    }
  };

  furnish(whole);
  greet();
  [walkers.door] = safeOrigins;
  walkers.entrance = { x: 0, y: OFFICE_FLOOR_Y, z: room.roomDepth / 2 - 0.9 };
  let nextGreeting = 0;
  let nextRefurnishing = isRough ? 3 * HOUR : Infinity;
  const ends = days * DAY;
  let steps = 0;
  let lost = 0;
  while (now < ends && faults.length < 5) {
    const next = Math.min(
      nextActivityDeadline(state, context),
      walkers.nextArrivalAt(),
      nextGreeting,
      nextRefurnishing,
    );
    for (let at = Math.ceil(now / SECOND) * SECOND; at < next; at += SECOND) watch?.(walkers, plans, at);
    now = next;
    for (const { agentId, plan, isLost } of walkers.arrivals(now)) {
      if (plan.phase === "idle" || !context.residentsById.has(agentId)) continue;
      const luck = isRough ? below(100) : 99;
      if (isLost) lost++;
      if (luck < 2) continue;
      const before = state.residents.get(agentId)!;
      const seat = plan.surfaceArrival?.approach;
      const isShut = isLost && seat && ways && !ways.isReachable(safeOrigins, seat);
      if (luck < 5 || isLost) ({ state } = residentWayFailed(state, context, agentId, now, isShut));
      else if (plan.phase === "leaving") ({ state } = residentLeft(state, context, agentId, now));
      else ({ state } = residentArrived(state, context, agentId, plan.interactionSlotId, now));
      const { history } = state.residents.get(agentId)!;
      if (history !== before.history) done.set(agentId, [...(done.get(agentId) ?? []), history.at(-1)!.actionId]);
    }
    if (now >= nextGreeting) {
      nextGreeting = now + TOWN_ACTIVITY_CYCLE_DURATION_MS;
      // Each works about a tenth of the time, sometimes nearly all at once.
      const isRush = Math.floor(now / HOUR) % 12 === 9;
      for (const { id } of agents) {
        if (working.has(id) ? below(isRush ? 40 : 4) === 0 : below(isRush ? 6 : 40) === 0)
          if (!working.delete(id)) working.add(id);
        if (isRough && below(4000) === 0 && !away.delete(id)) away.add(id);
      }
      greet();
    }
    if (now >= nextRefurnishing) {
      nextRefurnishing = now + (1 + below(8)) * HOUR;
      const lost = below(3) ? whole.objects[below(whole.objects.length)]! : undefined;
      furnish({
        ...whole,
        revision: whole.revision + below(1e6),
        objects: whole.objects.filter((one) => one !== lost),
      });
    }
    state = advanceActivities(state, context, now);
    follow();
    if (steps++ % 16 === 0) look();
  }
  ways?.dispose();
  return { faults, done, personalities, state, lost };
}
