import type { Point } from "../domain/geometry.ts";
import type { Stance } from "./legs.ts";

/** So far apart two who pass each other keep, and so far one steps aside at most. */
const APART = 0.62;
/** One begins to step aside so far before. */
const AHEAD = 1.1;
const MOST_ASIDE = 0.24;
/** Who stands in the way doesn't step aside, so the other one does it alone. */
const MOST_AROUND = 0.46;
/** Metres in a second. */
const ASIDE_SPEED = 0.9;
const { hypot, min, max, sin, cos, sign } = Math;

export type Aside = (from: Readonly<Point>, to: Readonly<Point>) => Readonly<Point>;

/**
 * Where everybody is seen who walks past others: a step aside. Who meets somebody goes to the right, as people do, who
 * goes the same way beside them, and who stands is walked around. Nobody jumps, and nobody leaves the floor.
 */
export class GivingWay {
  readonly #steps = new Map<string, { x: number; z: number }>();
  #now = 0;

  seen(
    stances: ReadonlyMap<string, Stance>,
    now: number,
    aside: Aside = (_from, to) => to,
  ): ReadonlyMap<string, Stance> {
    const most = ASIDE_SPEED * max(0, min(0.5, (now - this.#now) / 1000));
    this.#now = now;
    for (const id of this.#steps.keys()) if (!stances.has(id)) this.#steps.delete(id);
    const walking = [...stances].filter(([id, { isWalking }]) => isWalking || this.#steps.has(id));
    if (!walking.length) return stances;
    const seen = new Map(stances);
    for (const [id, own] of walking) {
      const isOnFloor = own.isWalking && own.isAtSeat !== true;
      const wanted = isOnFloor ? wantedStep(id, own, stances) : 0;
      const step = this.#steps.get(id) ?? { x: 0, z: 0 };
      // Its way looks along (sin, cos); to the right of that is (−cos, sin).
      const [dx, dz] = [-cos(own.turn) * wanted - step.x, sin(own.turn) * wanted - step.z];
      const far = hypot(dx, dz);
      const share = far > most ? most / far : 1;
      const next = { x: step.x + dx * share, z: step.z + dz * share };
      if (hypot(next.x, next.z) < 0.001) {
        this.#steps.delete(id);
        continue;
      }
      const place = { x: own.x + next.x, y: own.y, z: own.z + next.z };
      // Kept on the floor, nobody would ever come to their seat.
      const { x, z } = isOnFloor ? aside(own, place) : place;
      this.#steps.set(id, { x: x - own.x, z: z - own.z });
      seen.set(id, { ...own, x, z });
    }
    return seen;
  }
}

/** How far to the right, or with a minus to the left. */
function wantedStep(id: string, own: Stance, stances: ReadonlyMap<string, Stance>): number {
  let [right, left, most] = [0, 0, MOST_ASIDE];
  const [ahead, beside] = [
    [sin(own.turn), cos(own.turn)],
    [-cos(own.turn), sin(own.turn)],
  ] as const;
  for (const [otherId, other] of stances) {
    const [dx, dz] = [other.x - own.x, other.z - own.z];
    if (otherId === id || dx > AHEAD || dx < -AHEAD || dz > AHEAD || dz < -AHEAD) continue;
    const across = dx * beside[0] + dz * beside[1];
    const near = 1 - hypot(across / APART, (dx * ahead[0] + dz * ahead[1]) / AHEAD);
    if (near <= 0) continue;
    const weight = near * near * (3 - 2 * near);
    const isMeeting = other.isWalking && sin(other.turn) * ahead[0] + cos(other.turn) * ahead[1] < 0.3;
    // Two on one line: the ids say who goes where.
    const side = isMeeting ? 1 : Math.abs(across) > 0.03 ? -sign(across) : other.isWalking && id < otherId ? -1 : 1;
    if (!other.isWalking) most = MOST_AROUND;
    if (side > 0) right += weight;
    else left += weight;
  }
  return most * max(-1, min(1, (right - left) * 1.6));
}
