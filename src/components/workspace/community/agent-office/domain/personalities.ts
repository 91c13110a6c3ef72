import type { OfficeAgent } from "./office-agent.ts";
import { OFFICE_MAXIMUM_STATIONS } from "./dimensions.ts";
import { officeStationCount } from "./room-layout.ts";
import { byText, stableUnit } from "./stable-unit.ts";

// An agent has a character of its own each day: what it likes, whether it smokes, and in which order it does things.

export const idleActivities = ["meeting", "lounge", "coffee", "treadmill", "workout", "restroom", "smoke"] as const;
export type IdleActivity = (typeof idleActivities)[number];

export interface OfficePersonality {
  dayKey: string;
  smoker: boolean;
  favoriteActivity: IdleActivity;
  activityWeights: Record<IdleActivity, number>;
  /** The day's deck of pastimes. */
  activityQueue: IdleActivity[];
}
export interface IdleAssignment {
  agentId: string;
  activity: IdleActivity;
  slot: number;
}

export const SOLO_IDLE_ACTIVITY_ORDER: readonly IdleActivity[] = [
  "lounge",
  "coffee",
  "treadmill",
  "workout",
  "restroom",
  "smoke",
];
export const OFFICE_ACTIVITY_DECK_SIZE = 12;
const SEATS_IN_MEETING_ROOM = 6;
const MEETING_EVERY_CYCLES = 4;
const JITTER = 0.18;
const SMOKER_FROM = 0.7;

const { ceil, floor, max, min } = Math;
const draw = (...parts: (string | number)[]) => stableUnit(parts.join(":"));

const pad = (value: number) => String(value).padStart(2, "0");
export const officeDayKey = (now = new Date()): string =>
  `${now.getFullYear()}-${pad(now.getMonth() + 1)}-${pad(now.getDate())}`;
/** Until the calendar's next day, which may be 23 or 25 hours long. */
export const officeMillisecondsUntilNextDay = (now = new Date()): number =>
  max(1, new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1).getTime() - now.getTime());

const ranges: Record<IdleActivity, readonly [base: number, spread: number]> = {
  meeting: [0.2, 0.8],
  lounge: [0.2, 0.8],
  coffee: [0.18, 0.72],
  treadmill: [0.12, 0.88],
  workout: [0.12, 0.88],
  restroom: [0.12, 0.68],
  smoke: [0.42, 0.58],
};

export function officeActivityDeck(
  agentId: string,
  { dayKey, smoker, activityWeights }: Omit<OfficePersonality, "activityQueue">,
): IdleActivity[] {
  const enabled = SOLO_IDLE_ACTIVITY_ORDER.filter(
    (activity) => activityWeights[activity] > 0 && (activity !== "smoke" || smoker),
  );
  if (!enabled.length) return [];
  const total = enabled.reduce((sum, activity) => sum + activityWeights[activity], 0);
  const cards = [...enabled];
  while (cards.length < OFFICE_ACTIVITY_DECK_SIZE) {
    let left = draw(agentId, dayKey, "activity-card", cards.length) * total;
    cards.push(enabled.find((activity) => (left -= activityWeights[activity]) <= 0) ?? enabled.at(-1)!);
  }
  return cards
    .map((activity, index) => ({ activity, order: draw(agentId, dayKey, "activity-order", index) }))
    .sort((left, right) => left.order - right.order)
    .map(({ activity }) => activity);
}

export function buildOfficePersonality(agentId: string, dayKey: string, smoker: boolean): OfficePersonality {
  const activityWeights = Object.fromEntries(
    idleActivities.map((activity) => {
      const [base, spread] = ranges[activity];
      return [activity, activity === "smoke" && !smoker ? 0 : base + spread * draw(agentId, dayKey, activity)];
    }),
  ) as Record<IdleActivity, number>;
  const favoriteActivity = idleActivities.reduce((best, activity) =>
    activityWeights[activity] > activityWeights[best] ? activity : best,
  );
  const own = { dayKey, smoker, favoriteActivity, activityWeights };
  return { ...own, activityQueue: officeActivityDeck(agentId, own) };
}

const smokerDraw = (agentId: string) => draw(agentId, "smoker");
export const officePersonalityForAgent = (agentId: string, dayKey = officeDayKey()): OfficePersonality =>
  buildOfficePersonality(agentId, dayKey, smokerDraw(agentId) >= SMOKER_FROM);

/** In a roster of several, somebody smokes and somebody doesn't. */
export function officePersonalitiesForAgents(
  agentIds: readonly string[],
  dayKey = officeDayKey(),
): Map<string, OfficePersonality> {
  const all = new Map([...new Set(agentIds)].map((id) => [id, officePersonalityForAgent(id, dayKey)]));
  const smokers = [...all.values()].filter(({ smoker }) => smoker).length;
  if (all.size < 2 || (smokers > 0 && smokers < all.size)) return all;
  const sign = smokers ? 1 : -1;
  const [changed] = [...all.keys()].sort((a, b) => sign * (smokerDraw(a) - smokerDraw(b)) || byText(a, b));
  return all.set(changed!, buildOfficePersonality(changed!, dayKey, !smokers));
}

type Idler = Pick<OfficeAgent, "id" | "state" | "personality">;
const personalityOf = ({ id, personality }: Idler) => personality ?? officePersonalityForAgent(id);

/** Who meets in this cycle, and on which chair: every fourth one brings a third of the idle together. */
export function gatherMeeting(idle: readonly Idler[], cycle: number, meetingRooms: number): IdleAssignment[] {
  if (idle.length < 2 || cycle <= 0 || cycle % MEETING_EVERY_CYCLES || meetingRooms < 1) return [];
  const count = min(meetingRooms * 4, meetingRooms * SEATS_IN_MEETING_ROOM, max(2, ceil(idle.length / 3)));
  const used = max(1, min(meetingRooms, floor(count / 2)));
  return idle
    .map((agent) => ({
      agentId: agent.id,
      eagerness: personalityOf(agent).activityWeights.meeting + JITTER * draw(agent.id, "meeting", cycle),
    }))
    .sort((left, right) => right.eagerness - left.eagerness || byText(left.agentId, right.agentId))
    .slice(0, count)
    .map(({ agentId }, rank) => ({
      agentId,
      activity: "meeting",
      slot: (rank % used) * SEATS_IN_MEETING_ROOM + floor(rank / used),
    }));
}

export const isDeskIndex = (index: unknown): index is number =>
  Number.isInteger(index) && (index as number) >= 0 && (index as number) < OFFICE_MAXIMUM_STATIONS;

/** Enough workstations for everybody, and for the highest desk that somebody already has. */
export const officeStationCountForAgents = (agents: readonly Pick<OfficeAgent, "deskIndex">[]): number =>
  min(
    OFFICE_MAXIMUM_STATIONS,
    max(
      officeStationCount(agents.length),
      ...agents.map(({ deskIndex }) => (isDeskIndex(deskIndex) ? deskIndex + 1 : 0)),
    ),
  );
