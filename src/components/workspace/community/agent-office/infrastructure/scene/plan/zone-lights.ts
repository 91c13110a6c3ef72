import type { OfficeZoneLight } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { STREET_LIGHT_OBJECT_ID_PREFIX } from "../../../modules/outdoor-modules.ts";

// A graphics card takes few lights. Who gets one is decided here; all others glow on the floor.

const FIXTURE = "fixture-";
const isWork = (id: string) => id === "work" || id.startsWith("work-");
const isMeeting = (id: string) => id === "meeting" || id.startsWith("meeting-");
const isFixture = (id: string) => id.startsWith(FIXTURE);

/** The first of these names that are there, each once. */
const chosen = (ids: readonly string[], budget: number, wanted: readonly (string | undefined)[]): string[] =>
  budget < 1
    ? []
    : [...new Set(wanted)].filter((id): id is string => id !== undefined && ids.includes(id)).slice(0, budget);

/** By day: something of each part of the office first. */
export function officeRealtimeLightIds(ids: readonly string[], budget: number): string[] {
  if (budget > 0 && ids.length <= budget) return [...ids];
  const [work, meeting] = [ids.filter(isWork), ids.filter(isMeeting)];
  const first = [work[0], "lounge", "gym", meeting[0]];
  return chosen(ids, budget, [...first, ...work, ...meeting, "utility", "restroom", ...ids]);
}
/** At night: where people work and meet first. */
export function nightRealtimeZoneLightIds(ids: readonly string[], budget: number): string[] {
  const meeting = ids.filter(isMeeting);
  const first = [...ids.filter(isWork), meeting[0], "lounge", "gym"];
  return chosen(ids, budget, [...first, ...meeting, "utility", "restroom", ...ids]);
}

/** A lamp that the user has put up is a real light whenever there is one at all. */
export function fixtureAwareRealtimeLightIds(ids: readonly string[], wanted: number, darkMode: boolean): string[] {
  const budget = Number.isFinite(wanted) ? Math.max(0, Math.floor(wanted)) : 0;
  if (!budget || !ids.length) return [];
  if (ids.length <= budget) return [...ids];
  const zones = (most: number, all: readonly string[]) =>
    darkMode ? nightRealtimeZoneLightIds(all, most) : officeRealtimeLightIds(all, most);
  const fixtures = ids.filter(isFixture);
  const [first, ...others] = fixtures;
  if (first === undefined) return zones(budget, ids);
  const rest = zones(
    budget - 1,
    ids.filter((id) => !isFixture(id)),
  );
  return [first, ...rest, ...others].slice(0, budget);
}

export interface TownZoneLightPlan {
  realtimeIds: string[];
  fallbackGlowCount: number;
  fallbackDrawCalls: number;
}
export function townZoneLightPlan(
  placements: readonly Pick<OfficeZoneLight, "id">[],
  realtimeBudget: number,
  darkMode: boolean,
): TownZoneLightPlan {
  const realtimeIds = fixtureAwareRealtimeLightIds(
    placements.map(({ id }) => id),
    realtimeBudget,
    darkMode,
  );
  const fallbackGlowCount = darkMode ? placements.length - realtimeIds.length : 0;
  return { realtimeIds, fallbackGlowCount, fallbackDrawCalls: Math.min(1, fallbackGlowCount) };
}

export function officeRealtimeLightIntensityScale(id: string, darkMode: boolean): number {
  if (isWork(id)) return darkMode ? 0.76 : 0.72;
  if (isMeeting(id)) return darkMode ? 0.9 : 0.92;
  if (!darkMode || id === "lounge") return 1;
  return id === "gym" ? 1.02 : 0.84;
}

/** One lamp of each side of the block first, then the second of each; those that the user has put up before all. */
const STREET = ["front-0", "east-0", "rear-0", "front-1", "east-1", "rear-1"].map(
  (id) => STREET_LIGHT_OBJECT_ID_PREFIX + id,
);
/** The lamps of the street that shine on what is near; all others only glow on the ground. */
export const realtimeStreetLightPlacements = <Lamp extends { id: string }>(
  placements: readonly Lamp[],
  budget: number,
): Lamp[] =>
  placements.toSorted((a, b) => STREET.indexOf(a.id) - STREET.indexOf(b.id)).slice(0, Math.max(0, Math.floor(budget)));

/** How high lamps of a kind shine over their feet, and how far their light reaches on the floor. */
const lamps: Readonly<Record<string, { height: number; glowRadius: number }>> = {
  "lounge-lamp": { height: 1.9, glowRadius: 2.25 },
  "wall-sconce": { height: 0.3, glowRadius: 1.3 },
};
/** Lamps that stand in the office, wherever they are now. */
export const fixtureLights = (objects: readonly OfficeSpatialObject[]): OfficeZoneLight[] =>
  objects.flatMap(({ id, kind, position: [x, y, z], scale: [, tall] }) => {
    const lamp = Object.hasOwn(lamps, kind) ? lamps[kind] : undefined;
    if (!lamp) return [];
    const { height, glowRadius } = lamp;
    return [
      {
        id: `${FIXTURE}${id}`,
        position: [x, Math.max(height, y + height * tall), z] as const,
        color: "#FFD9A3",
        intensity: 14,
        distance: 4.2,
        glowRadius,
      },
    ];
  });
