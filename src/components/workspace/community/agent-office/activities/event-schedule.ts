import type { OfficeAgent } from "../domain/office-agent.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import {
  createEventProps,
  OFFICE_RANDOM_EVENTS,
  officeEventAnchors,
  officeEventPhaseProgress,
  selectEvent,
  selectParticipants,
  type OfficeActiveEvent,
  type OfficeRandomEventDefinition,
} from "./events.ts";
import { unitDraw } from "./sessions.ts";

/** At most one event at a time, and a while of nothing between two. */
export interface OfficeEventSchedule {
  active?: OfficeActiveEvent & { startedAt: number };
  lastTriggeredAt: ReadonlyMap<string, number>;
  nextTryAt: number;
}
export const OFFICE_EVENT_PAUSE_MS = 4 * 60_000;
export const initialEventSchedule: OfficeEventSchedule = { lastTriggeredAt: new Map(), nextTryAt: 90_000 };

export function advanceOfficeEvents(
  schedule: OfficeEventSchedule,
  {
    agents,
    room,
    darkMode,
    random,
  }: {
    agents: readonly Pick<OfficeAgent, "id" | "state">[];
    room: OfficeRoomLayout;
    darkMode: boolean;
    random: () => number;
  },
  now: number,
): OfficeEventSchedule {
  const { active, lastTriggeredAt, nextTryAt } = schedule;
  if (active) {
    const definition = OFFICE_RANDOM_EVENTS.find(({ id }) => id === active.eventId)!;
    const { complete, phaseIndex, phaseElapsedMs } = officeEventPhaseProgress(definition, now - active.startedAt);
    if (complete) return { lastTriggeredAt, nextTryAt: now + OFFICE_EVENT_PAUSE_MS };
    const props =
      phaseIndex === active.phaseIndex
        ? active.props
        : createEventProps(definition, active.anchor, definition.phases[phaseIndex]);
    return { ...schedule, active: { ...active, phaseIndex, phaseElapsedMs, props } };
  }
  if (now < nextTryAt) return schedule;
  const chosen = selectEvent(OFFICE_RANDOM_EVENTS, agents.length, darkMode, lastTriggeredAt, now, random);
  if (!chosen) return { ...schedule, nextTryAt: now + OFFICE_EVENT_PAUSE_MS };
  return {
    nextTryAt,
    lastTriggeredAt: new Map(lastTriggeredAt).set(chosen.id, now),
    active: { ...beginOfficeEvent(chosen, { agents, room, random }, now), startedAt: now },
  };
}

/** One of the office's small events, at one of its places. */
export function beginOfficeEvent(
  definition: OfficeRandomEventDefinition,
  {
    agents,
    room,
    random,
  }: { agents: readonly Pick<OfficeAgent, "id" | "state">[]; room: OfficeRoomLayout; random: () => number },
  now: number,
): OfficeActiveEvent {
  const places = officeEventAnchors(room).filter(({ id }) => definition.anchors.includes(id));
  const place = places[Math.min(places.length - 1, Math.floor(unitDraw(random) * places.length))]!;
  return {
    eventId: definition.id,
    instanceId: `${definition.id}:${Math.round(now)}`,
    phaseIndex: 0,
    phaseElapsedMs: 0,
    anchor: place.position,
    approach: place.approachPosition,
    anchorRotationY: place.rotationY,
    participantIds: selectParticipants(definition, agents, random),
    props: createEventProps(definition, place.position, definition.phases[0]),
    interrupt: false,
  };
}
