import type { TownMovementIntent } from "../activities/movement.ts";
import { OFFICE_WALKING_SPEED } from "../domain/dimensions.ts";
import { headingOf, normalizeTownRotation, type Point, type Triple } from "../domain/geometry.ts";
import { officeSurfaceAlignmentTarget, officeSurfaceTransitionPosition } from "../domain/room-layout.ts";

// A way is a list of legs, each with its time. So where somebody is can be told for every moment, and nobody gets stuck.

/** Where a figure is, and which way it looks. */
export interface Stance extends Point {
  turn: number;
  isWalking: boolean;
  /** It steps back from a seat, or back onto one. */
  isBackwards?: boolean;
  /** It is between floor and furniture, where there is no floor to step aside on. */
  isAtSeat?: boolean;
  /** Metres a second, while it walks. */
  pace?: number;
  /** What it is seen doing; undefined while it stands or walks. */
  activity?: string | undefined;
  /** How far it has settled: 0 on its feet, 1 on the seat. */
  settled?: number;
}
/** Furniture that somebody uses, and the floor from which one gets onto it. */
export interface Surface {
  slotId: string;
  approach: Point;
  /** Before or beside the seat: from here one sits down. Absent where the approach leads straight to it. */
  beside?: Point | undefined;
  destination: Point;
  rotationY: number;
  style: string;
  transitionMode?: string | undefined;
}
export interface Leg {
  /** One walks, takes a few steps between floor and seat, sits down, or gets up. */
  kind: "walk" | "step" | "enter" | "exit";
  from: Point;
  to: Point;
  turnFrom: number;
  turn: number;
  startsAt: number;
  endsAt: number;
  /** For how long it gathers speed, or turns before it does. */
  slowMs?: number;
  settledFrom?: number;
  activity?: string | undefined;
}

const { abs, hypot, max, min, PI } = Math;
export const apart = (left: Readonly<Point>, right: Readonly<Point>): number =>
  hypot(left.x - right.x, left.z - right.z);

const SHORT_WAY = 2;
const SHORT_WAY_SPEED = 1;
const RUNNING_SPEED = 2.6;
const RUNNING: ReadonlySet<string> = new Set(["running", "escape"]);
/** From this turn on one is as slow as one gets. */
const SHARP_TURN = 0.48 * PI;
const TURN_MS = 260;
const START_MS = 120;
const STEP_SPEED = 0.9;
const HALF_TURN_MS = 500;
const TRANSITION_MS: Readonly<Record<string, number>> = { dock: 800, settle: 1000 };
const LEAST_EXIT_MS = 180;

const clamp = (value: number) => max(0, min(1, value));
const smooth = (share: number) => share * share * (3 - 2 * share);
const triple = ({ x, y, z }: Readonly<Point>): Triple => [x, y, z];
const between = (from: Readonly<Point>, to: Readonly<Point>, share: number): Point => ({
  x: from.x + (to.x - from.x) * share,
  y: from.y + (to.y - from.y) * share,
  z: from.z + (to.z - from.z) * share,
});
const transitionMs = ({ transitionMode = "" }: Surface) => TRANSITION_MS[transitionMode] ?? 900;

/** Joins legs, each where the last one has ended. */
export class Way {
  readonly legs: Leg[] = [];
  place: Point;
  turn: number;
  at: number;

  constructor(place: Point, turn: number, at: number) {
    this.place = place;
    this.turn = turn;
    this.at = at;
  }

  keep(leg: Leg): void {
    this.legs.push(leg);
    [this.place, this.turn, this.at] = [leg.to, leg.turn, leg.endsAt];
  }

  #add(kind: Leg["kind"], to: Point, turn: number, ms: number, more: Partial<Leg> = {}): void {
    const { place: from, turn: turnFrom, at: startsAt } = this;
    this.keep({ kind, from, to, turnFrom, turn, startsAt, endsAt: startsAt + max(1, ms), ...more });
  }

  walk(corners: readonly Point[], activity: string): void {
    let left = 0;
    for (const [index, to] of corners.entries()) left += apart(corners[index - 1] ?? this.place, to);
    const speed = RUNNING.has(activity) ? RUNNING_SPEED : left < SHORT_WAY ? SHORT_WAY_SPEED : OFFICE_WALKING_SPEED;
    for (const to of corners) {
      const far = apart(this.place, to);
      if (far < 0.02) continue;
      const turn = headingOf(to.x - this.place.x, to.z - this.place.z);
      const sharp = smooth(clamp(abs(normalizeTownRotation(turn - this.turn)) / SHARP_TURN));
      const ms = (far / speed) * 1000;
      const slowMs = min(ms, sharp * TURN_MS + (this.legs.at(-1)?.kind === "walk" ? 0 : START_MS));
      this.#add("walk", to, turn, ms + slowMs, { slowMs });
    }
  }

  #step(to: Point, turn: number): void {
    const far = hypot(apart(this.place, to), this.place.y - to.y);
    const turned = abs(normalizeTownRotation(turn - this.turn));
    if (far > 0.025 || turned > 0.1)
      this.#add("step", to, turn, max(180, (far / STEP_SPEED) * 1000, (turned / PI) * HALF_TURN_MS));
  }

  face(turn: number): void {
    this.#step(this.place, turn);
  }

  /** Lines up with the furniture, and settles. */
  arrive(surface: Surface, activity: string): void {
    const { destination, rotationY, style } = surface;
    if (style === "stand") return this.#step(destination, rotationY);
    this.#step(surface.beside ?? officeSurfaceAlignmentTarget(this.place, destination), rotationY);
    this.#add("enter", destination, rotationY, transitionMs(surface), { activity, settledFrom: 0 });
  }

  /** Gets up in place, and steps back onto the floor. */
  leave(surface: Surface, settled: number): void {
    if (surface.style !== "stand" && settled > 0.01)
      this.#add("exit", this.place, this.turn, max(LEAST_EXIT_MS, transitionMs(surface) * settled), {
        settledFrom: settled,
      });
    if (surface.beside && surface.style !== "stand") {
      if (apart(this.place, surface.beside) < apart(this.place, surface.approach))
        this.#step(surface.beside, this.turn);
      this.walk([surface.approach], "");
    } else this.#step(surface.approach, this.turn);
  }
}

export function stanceIn(leg: Leg, now: number): Stance {
  const { kind, from, to, turnFrom, turn, startsAt, endsAt, slowMs = 0, activity, settledFrom = 0 } = leg;
  const passed = max(0, now - startsAt);
  const share = clamp(passed / (endsAt - startsAt));
  const turning = kind === "walk" ? clamp(passed / max(1, min(endsAt - startsAt, slowMs + 160))) : share;
  const looks = turnFrom + normalizeTownRotation(turn - turnFrom) * smooth(turning);
  if (kind === "walk") {
    const ms = endsAt - startsAt - slowMs;
    const isSlow = passed < 2 * slowMs;
    const walked = isSlow ? passed ** 2 / (4 * slowMs) : passed - slowMs;
    const pace = (apart(from, to) / max(1, ms)) * 1000 * (isSlow ? passed / (2 * slowMs) : 1);
    return { ...between(from, to, clamp(walked / ms)), turn: looks, isWalking: true, pace };
  }
  if (kind === "step") {
    const isBackwards = (to.x - from.x) * Math.sin(turn) + (to.z - from.z) * Math.cos(turn) < 0;
    const pace = (apart(from, to) / (endsAt - startsAt)) * 1000 * 6 * share * (1 - share);
    const isWalking = apart(from, to) > 0.05;
    return { ...between(from, to, smooth(share)), turn: looks, isWalking, isBackwards, isAtSeat: true, pace };
  }
  const settled = kind === "enter" ? share : settledFrom * (1 - share);
  const [x, y, z] = officeSurfaceTransitionPosition(triple(from), triple(to), share, kind);
  return { x, y, z, turn: looks, isWalking: false, activity, settled: smooth(settled) };
}

export const surfaceOf = ({
  interactionSlotId: slotId,
  surfaceArrival,
  destination,
}: TownMovementIntent): Surface | undefined =>
  slotId === undefined || !surfaceArrival ? undefined : { slotId, destination, ...surfaceArrival };

const BESIDE = 0.5;
/** The floor behind a chair, and the place beside it: nobody climbs over the back. One comes from where one is. */
export function aroundChair(
  { approach, destination, rotationY, style }: Surface,
  from: Readonly<Point>,
): { behind: Point; beside: Point } | undefined {
  const [ahead, across] = [
    { x: Math.sin(rotationY), z: Math.cos(rotationY) },
    { x: Math.cos(rotationY), z: -Math.sin(rotationY) },
  ];
  const isBehind = (approach.x - destination.x) * ahead.x + (approach.z - destination.z) * ahead.z < -0.3;
  if (style === "stand" || !isBehind) return undefined;
  const side = (from.x - destination.x) * across.x + (from.z - destination.z) * across.z < 0 ? -BESIDE : BESIDE;
  const moved = (point: Point, y: number): Point => ({ x: point.x + across.x * side, y, z: point.z + across.z * side });
  return { behind: moved(approach, approach.y), beside: moved(destination, approach.y) };
}
