import { OFFICE_FLOOR_Y } from "../domain/dimensions.ts";
import type { Point, Triple } from "../domain/geometry.ts";
import { officeModelSizes } from "../domain/model-sizes.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import { stableUnit } from "../domain/stable-unit.ts";
import type { TownActionDefinition } from "./actions.ts";
import type { TownFreeActionTargetResolver } from "./free-targets.ts";
import type { TownMovementIntent } from "./movement.ts";
import { unitDraw } from "./sessions.ts";

// Small things that happen now and then. They are there to be seen: whoever gets work leaves them at once.

export type OfficeEventId = "delivery" | "rain" | "stray-cat" | "inspiration" | "night-snack";
export type OfficeEventAnchorId =
  | "entry-door"
  | "window-left"
  | "window-right"
  | "whiteboard"
  | "lounge-table"
  | "lounge-sofa";
export interface OfficeEventAnchor {
  id: OfficeEventAnchorId;
  position: Triple;
  approachPosition: Triple;
  rotationY: number;
}
export interface OfficeEventPhase {
  kind: string;
  durationMs: number;
}
export interface OfficeRandomEventDefinition {
  id: OfficeEventId;
  minAgents: number;
  timeWindow: "day" | "night" | "any";
  cooldownMs: number;
  weight: (agentCount: number) => number;
  anchors: readonly OfficeEventAnchorId[];
  phases: readonly OfficeEventPhase[];
}
export interface OfficeEventProp {
  id: string;
  kind: string;
  position: Triple;
  rotationY?: number;
  scale?: number;
}
export interface OfficeActiveEvent {
  eventId: OfficeEventId;
  instanceId: string;
  phaseIndex: number;
  phaseElapsedMs: number;
  anchor: Triple;
  /** Where one stands to reach the anchor. */
  approach?: Triple;
  anchorRotationY?: number;
  participantIds: readonly string[];
  props: readonly OfficeEventProp[];
  /** Takes everybody away from a pastime, not only those at their desks. */
  interrupt: boolean;
}
type EventAgent = Pick<OfficeAgent, "id" | "state">;

const { max, PI } = Math;
const phases = (approach: number, perform: number, cleanup: number): OfficeEventPhase[] =>
  [
    { kind: "approach", durationMs: approach * 1000 },
    { kind: "perform", durationMs: perform * 1000 },
    { kind: "cleanup", durationMs: cleanup * 1000 },
  ].filter(({ durationMs }) => durationMs > 0);
const MINUTE = 60_000;

export const OFFICE_RANDOM_EVENTS: readonly OfficeRandomEventDefinition[] = [
  {
    id: "delivery",
    minAgents: 1,
    timeWindow: "day",
    cooldownMs: 25 * MINUTE,
    weight: (agents) => 1 + agents / 30,
    anchors: ["entry-door"],
    phases: phases(22, 12, 6),
  },
  {
    id: "rain",
    minAgents: 1,
    timeWindow: "any",
    cooldownMs: 40 * MINUTE,
    weight: () => 0.7,
    anchors: ["window-left", "window-right"],
    phases: phases(0, 75, 10),
  },
  {
    id: "stray-cat",
    minAgents: 1,
    timeWindow: "day",
    cooldownMs: 30 * MINUTE,
    weight: () => 0.8,
    anchors: ["entry-door"],
    phases: phases(18, 25, 6),
  },
  {
    id: "inspiration",
    minAgents: 1,
    timeWindow: "day",
    cooldownMs: 20 * MINUTE,
    weight: () => 0.9,
    anchors: ["whiteboard"],
    phases: phases(20, 25, 5),
  },
  {
    id: "night-snack",
    minAgents: 1,
    timeWindow: "night",
    cooldownMs: 45 * MINUTE,
    weight: () => 1,
    anchors: ["lounge-table"],
    phases: phases(20, 30, 6),
  },
];

export function officeEventAnchors({
  roomWidth: w,
  roomDepth: d,
  meetingCenterX: mx,
  meetingCenterZ: mz,
  loungeCenterX: lx,
  loungeCenterZ: lz,
}: OfficeRoomLayout): OfficeEventAnchor[] {
  const anchor = (
    id: OfficeEventAnchorId,
    [x, z]: readonly [number, number],
    [ax, az]: readonly [number, number],
    rotationY = 0,
  ): OfficeEventAnchor => ({
    id,
    position: [x, OFFICE_FLOOR_Y, z],
    approachPosition: [ax, OFFICE_FLOOR_Y, az],
    rotationY,
  });
  return [
    anchor("entry-door", [0, d / 2 + 0.8], [0, d / 2 - 0.5]),
    anchor("window-left", [0.8 - w / 2, 0], [1.5 - w / 2, 0], PI / 2),
    anchor("window-right", [w / 2 - 0.8, 0], [w / 2 - 1.5, 0], -PI / 2),
    anchor("whiteboard", [mx - 4.4, mz - 1], [mx - 4.4, mz - 0.1]),
    anchor("lounge-table", [lx + 1.15, lz], [lx + 1.15, lz + 1]),
    anchor("lounge-sofa", [lx - 1.55, lz], [lx - 1.55, lz + 1.2]),
  ];
}

const traits = ["foodie", "workaholic", "introvert", "catLover"] as const;
export type OfficeEventTraits = Record<(typeof traits)[number], boolean>;
export const officeAgentEventTraits = (agentId: string): OfficeEventTraits =>
  Object.fromEntries(
    traits.map((trait) => [trait, stableUnit(`${agentId}:trait:${trait}`) >= 0.5]),
  ) as OfficeEventTraits;

const leanings: Record<OfficeEventId, readonly [trait: keyof OfficeEventTraits, has: number, hasNot: number]> = {
  delivery: ["foodie", 1.8, 0.6],
  "night-snack": ["foodie", 1.8, 0.6],
  inspiration: ["workaholic", 1.5, 1],
  rain: ["introvert", 1.3, 0.8],
  "stray-cat": ["catLover", 2, 0.45],
};
export function officeEventParticipationScore(eventId: string, agentId: string, state: string): number {
  if (state !== "idle") return 0;
  const [trait, has, hasNot] = leanings[eventId as OfficeEventId] ?? ["foodie", 1, 1];
  return stableUnit(`${agentId}:${eventId}:participation`) * (officeAgentEventTraits(agentId)[trait] ? has : hasNot);
}

export function selectEvent(
  definitions: readonly OfficeRandomEventDefinition[],
  agentCount: number,
  darkMode: boolean,
  lastTriggeredAt: ReadonlyMap<string, number>,
  now: number,
  random: () => number,
): OfficeRandomEventDefinition | undefined {
  const candidates = definitions.filter(
    ({ id, minAgents, timeWindow, cooldownMs }) =>
      minAgents <= agentCount &&
      (timeWindow === "any" || (timeWindow === "night") === darkMode) &&
      now - (lastTriggeredAt.get(id) ?? -Infinity) >= cooldownMs,
  );
  let cursor = unitDraw(random) * candidates.reduce((sum, { weight }) => sum + weight(agentCount), 0);
  return candidates.find(({ weight }) => (cursor -= weight(agentCount)) <= 0) ?? candidates.at(-1);
}

export function selectParticipants(
  { id, minAgents }: Pick<OfficeRandomEventDefinition, "id" | "minAgents">,
  agents: readonly EventAgent[],
  random: () => number,
): string[] {
  if (minAgents === 0) return [];
  return agents
    .filter(({ state }) => state === "idle")
    .map((agent) => ({
      id: agent.id,
      score: officeEventParticipationScore(id, agent.id, agent.state) + 0.1 * unitDraw(random),
    }))
    .sort((left, right) => right.score - left.score)
    .slice(0, id === "rain" ? 2 : 1)
    .map((agent) => agent.id);
}

export interface OfficeEventProgress {
  complete: boolean;
  phaseIndex: number;
  phaseElapsedMs: number;
}
export function officeEventPhaseProgress(
  { phases: all }: Pick<OfficeRandomEventDefinition, "phases">,
  elapsedMs: number,
): OfficeEventProgress {
  let left = max(0, elapsedMs);
  for (const [phaseIndex, { durationMs }] of all.entries()) {
    if (left < durationMs) return { complete: false, phaseIndex, phaseElapsedMs: left };
    left -= durationMs;
  }
  return { complete: true, phaseIndex: max(0, all.length - 1), phaseElapsedMs: 0 };
}

const TABLE_TOP = officeModelSizes["furniture/coffee-table-oval"][1];
export function createEventProps(
  { id }: Pick<OfficeRandomEventDefinition, "id">,
  [ax, , az]: Triple,
  phase: OfficeEventPhase | undefined,
): OfficeEventProp[] {
  const isApproaching = phase?.kind === "approach";
  switch (id) {
    case "delivery":
      return [
        { id: "delivery-box", kind: "delivery-box", position: [ax + 0.3, 0.15, az], scale: 1 },
        { id: "delivery-bag", kind: "delivery-bag", position: [ax - 0.2, 0.12, az + 0.2], scale: 1 },
      ];
    case "rain":
      return [
        { id: "rain-overlay", kind: "rain-overlay", position: [0, 2, 0], scale: 1 },
        {
          id: "rain-umbrella",
          kind: "umbrella",
          position: [ax + 0.72, OFFICE_FLOOR_Y, az + 0.25],
          rotationY: -0.28,
          scale: 0.9,
        },
      ];
    case "stray-cat":
      return [
        {
          id: "stray-cat",
          kind: "cat",
          position: [ax + 0.42, OFFICE_FLOOR_Y, az + 0.15],
          rotationY: PI / 2,
          scale: isApproaching ? 0.82 : 1,
        },
      ];
    case "inspiration":
      return [
        { id: "whiteboard", kind: "whiteboard", position: [ax, OFFICE_FLOOR_Y, az], scale: 1 },
        ...(isApproaching
          ? []
          : [
              {
                id: "inspiration-sticky-note",
                kind: "sticky-note",
                position: [ax + 0.16, 1.36, az - 0.03] as const,
                rotationY: 0,
                scale: 1,
              },
            ]),
      ];
    case "night-snack":
      // They lie on the lounge's table, which is lower than a desk.
      return [
        { id: "pizza-box", kind: "pizza-box", position: [ax + 0.2, TABLE_TOP, az], scale: 1 },
        { id: "noodle-cup", kind: "noodle-cup", position: [ax - 0.15, TABLE_TOP, az + 0.1], scale: 1 },
        {
          id: "fried-chicken",
          kind: "fried-chicken",
          position: [ax + 0.02, TABLE_TOP, az - 0.16],
          rotationY: 0.18,
          scale: 0.92,
        },
      ];
    default:
      return [];
  }
}

export interface TownEventMovementBehavior {
  activity: string;
  reservationGroup: string;
  interruptsPastimes: boolean;
  performsAtApproach: boolean;
  /** Where the i-th one stands, seen from the event. */
  offset: (index: number) => readonly [x: number, z: number];
  action: Pick<TownActionDefinition, "id" | "requirement">;
}
const behaviour = (
  eventId: OfficeEventId,
  activity: string,
  reservationGroup: string,
  [interruptsPastimes, performsAtApproach]: readonly [boolean, boolean],
  offset: TownEventMovementBehavior["offset"],
): readonly [OfficeEventId, TownEventMovementBehavior] => [
  eventId,
  {
    activity,
    reservationGroup,
    interruptsPastimes,
    performsAtApproach,
    offset,
    action: { id: `event:${eventId}`, requirement: { type: "none", surface: "stand" } },
  },
];
export const TOWN_EVENT_MOVEMENT_BEHAVIORS: ReadonlyMap<string, TownEventMovementBehavior> = new Map([
  behaviour("delivery", "delivery", "front-entry-left", [true, true], (index) => [-2.05 - 1.05 * index, -0.25]),
  behaviour("rain", "window-gazing", "event-rain-window", [false, false], (index) => [0, 1.05 * index]),
  behaviour("stray-cat", "pet-cat", "front-entry-right", [true, true], (index) => [2.05 + 1.05 * index, 0.3]),
  behaviour("inspiration", "whiteboard", "event-whiteboard", [true, false], (index) => [0, 1.05 * index]),
  behaviour("night-snack", "night-snack", "night-snack-counter", [true, false], (index) => [1.25, 1.05 * index]),
]);

/** Parcels are received inside the door, not out on the lawn where they lie. */
export function preferredEventMovementAnchor(
  { anchor, approach }: Pick<OfficeActiveEvent, "anchor" | "approach">,
  { performsAtApproach, offset }: TownEventMovementBehavior,
  index: number,
): Point {
  const [x, y, z] = (performsAtApproach && approach) || anchor;
  const [right, ahead] = offset(index);
  return { x: x + right, y, z: z + ahead };
}

/** Whether it takes people away from what they enjoy. Others are seen only by who has nothing to do. */
export const eventInterruptsPastimes = ({
  eventId,
  interrupt,
}: Pick<OfficeActiveEvent, "eventId" | "interrupt">): boolean =>
  interrupt || TOWN_EVENT_MOVEMENT_BEHAVIORS.get(eventId)?.interruptsPastimes === true;
const resting: ReadonlySet<string> = new Set(["desk", "idle"]);

/** What participants do instead of their own plan, for as long as the event lasts and nothing calls them to work. */
export function planTownEventMovements(
  events: readonly OfficeActiveEvent[],
  agents: readonly EventAgent[],
  baseMovements: readonly TownMovementIntent[],
  resolveTarget: TownFreeActionTargetResolver,
  occupiedMovements: readonly TownMovementIntent[] = baseMovements,
): TownMovementIntent[] {
  const idle = new Set(agents.flatMap(({ id, state }) => (state === "idle" ? [id] : [])));
  const movements = new Map<string, TownMovementIntent>();
  for (const event of events) {
    const own = TOWN_EVENT_MOVEMENT_BEHAVIORS.get(event.eventId);
    if (!own) continue;
    for (const [index, agentId] of event.participantIds.entries()) {
      const base = baseMovements.find(({ sourceAgentId }) => sourceAgentId === agentId);
      if (!base || !idle.has(agentId) || movements.has(agentId)) continue;
      if (!eventInterruptsPastimes(event) && !resting.has(base.activity)) continue;
      let destination: Point | undefined;
      try {
        destination = resolveTarget({
          action: own.action,
          origin: base.destination,
          preferredTargets: [preferredEventMovementAnchor(event, own, index)],
          otherResidentPositions: occupiedMovements.flatMap((one) =>
            one.sourceAgentId === agentId ? [] : [one.destination],
          ),
          activePlanTargets: [...movements.values()].map((one) => one.destination),
        });
      } catch {
        // The others still take part.
      }
      if (!destination) continue;
      movements.set(agentId, {
        sourceAgentId: agentId,
        activity: own.activity,
        destination,
        revision: base.revision + event.phaseIndex + 1,
        reservationGroup: own.reservationGroup,
        correlationId: `event:${event.instanceId}:${index}`,
        ...(event.anchorRotationY === undefined ? {} : { arrivalRotationY: event.anchorRotationY }),
      });
    }
  }
  return [...movements.values()];
}
