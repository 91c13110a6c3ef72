import type { Stance } from "./walkers.ts";

/** So far apart two who pass each other keep, and so far one steps aside at most. */
const APART = 0.62;
const MOST_ASIDE = 0.24;
const { hypot, min, sin, cos } = Math;

/**
 * Where everybody is seen who walks past others: a step aside, always to the right of the own way, as people do. It depends
 * on the places alone, so nobody ever jumps.
 */
export function givingWay(stances: ReadonlyMap<string, Stance>): ReadonlyMap<string, Stance> {
  const walking = [...stances].filter(([, { isWalking }]) => isWalking);
  if (!walking.length) return stances;
  const seen = new Map(stances);
  for (const [id, own] of walking) {
    let aside = 0;
    for (const [other, { x, z }] of stances) {
      if (other === id) continue;
      const [dx, dz] = [x - own.x, z - own.z];
      if (dx > APART || dx < -APART || dz > APART || dz < -APART) continue;
      const near = 1 - hypot(dx, dz) / APART;
      if (near > 0) aside += near * near * (3 - 2 * near);
    }
    if (!aside) continue;
    const by = MOST_ASIDE * min(1, aside * 1.6);
    // Its way looks along (sin, cos); to the right of that is (−cos, sin).
    seen.set(id, { ...own, x: own.x - cos(own.turn) * by, z: own.z + sin(own.turn) * by });
  }
  return seen;
}
