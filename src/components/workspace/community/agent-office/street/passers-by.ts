import { stableUnit } from "../domain/stable-unit.ts";

/** Two people who pass the office now and then: one walks, one runs. */
export interface AmbientPedestrianSpec {
  id: string;
  mode: "walk" | "run";
  direction: 1 | -1;
  profileId: string;
  speed: number;
  playbackRate: number;
  gapSeconds: number;
  initialDelaySeconds: number;
  laneOffsetZ: number;
}
const PEDESTRIAN_MODEL_VARIANTS = [
  "modular-casual",
  "modular-beach",
  "modular-adventurer",
  "modular-punk",
  "modular-casual2",
  "modular-farmer",
] as const;
/** Farther on the pavement bends, and a straight way would lead before the cars. */
const EDGE_MARGIN = 2;
const { floor, max, min } = Math;

/** From a passer-by's own pace to that of the clips. */
export const CLIP_PACE = { walk: 1.256, run: 0.752 } as const;

export function createOfficeAmbientPedestrianSpecs(seed: string): AmbientPedestrianSpec[] {
  const draw = (salt: number) => stableUnit(`${seed}:${salt}`);
  const count = PEDESTRIAN_MODEL_VARIANTS.length;
  const first = min(count - 1, floor(draw(2) * count));
  const step = 1 + floor(draw(9) * (count - 1));
  const direction = draw(3) >= 0.5 ? 1 : -1;
  return [
    {
      id: "ambient-pedestrian-0",
      mode: "walk",
      direction,
      profileId: PEDESTRIAN_MODEL_VARIANTS[first]!,
      speed: 1.48 + 0.18 * draw(1),
      playbackRate: 0.92 + 0.16 * draw(1),
      gapSeconds: 22 + 9 * draw(4),
      initialDelaySeconds: 1.2 + 1.8 * draw(5),
      laneOffsetZ: -0.28,
    },
    {
      id: "ambient-pedestrian-1",
      mode: "run",
      direction: direction === 1 ? -1 : 1,
      profileId: PEDESTRIAN_MODEL_VARIANTS[(first + step) % count]!,
      speed: 2.34 + 0.24 * draw(8),
      playbackRate: 1.02 + 0.14 * draw(8),
      gapSeconds: 34 + 13 * draw(11),
      initialDelaySeconds: 13 + 6 * draw(12),
      // On the same line they would run through each other.
      laneOffsetZ: 0.28,
    },
  ];
}

export interface AmbientPedestrianFrame {
  active: boolean;
  /** Which pass it is; −1 before the first. */
  cycle: number;
  direction: 1 | -1;
  /** From the middle of the road. */
  x: number;
}
/** How far from the middle of the road a pass begins and ends, out of sight. */
export const passExtent = (roadLength: number): number => max(1, roadLength) / 2 + EDGE_MARGIN;

export function officeAmbientPedestrianFrame(
  { speed, gapSeconds, initialDelaySeconds, direction: own }: AmbientPedestrianSpec,
  roadLength: number,
  elapsedSeconds: number,
): AmbientPedestrianFrame {
  const extent = passExtent(roadLength);
  const travel = (2 * extent) / speed;
  const relative = elapsedSeconds - initialDelaySeconds;
  if (relative < 0) return { active: false, cycle: -1, direction: own, x: -own * extent };
  const pair = 2 * travel + 2.28 * gapSeconds;
  const round = floor(relative / pair);
  const within = relative - round * pair;
  const isSecond = within >= travel + gapSeconds;
  const inCycle = isSecond ? within - travel - gapSeconds : within;
  const direction = (isSecond ? -own : own) as 1 | -1;
  const progress = min(1, max(0, inCycle / travel));
  return {
    active: inCycle < travel,
    cycle: 2 * round + Number(isSecond),
    direction,
    x: direction * extent * (2 * progress - 1),
  };
}
