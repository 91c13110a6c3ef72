import { headingOf, type FloorPoint } from "../domain/geometry.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";

export interface OfficeResidentCatFrame {
  position: FloorPoint;
  yaw: number;
  mode: "sleeping" | "eating" | "walking";
  clipName: "Idle" | "Bite_Front" | "Walk";
  playbackRate: number;
}

const CAT_STAY_SECONDS = 26;
const CAT_WALK_SPEED = 0.55;
const LEAST_WALK_SECONDS = 1.2;
const MEAL_SECONDS = 6;
const { hypot, max, min } = Math;

export const officeResidentCatSpots = (room: OfficeRoomLayout): FloorPoint[] => {
  const { roomWidth, roomDepth, loungeCenterX: lx, loungeCenterZ: lz, gymCenterX: gx, gymCenterZ: gz } = room;
  return [
    { x: lx - 0.9, z: lz + 0.9 },
    { x: lx + 2.1, z: lz - 0.5 },
    { x: room.meetingCenterX - 3.6, z: room.meetingCenterZ + 1.5 },
    { x: 1.35 - roomWidth / 2, z: 1.7 - roomDepth / 2 },
    { x: room.workCenterX + 0.8, z: room.workCenterZ + 2 },
    { x: gx - 2.4, z: gz + 2.3 },
    { x: gx + 1.3, z: gz - 1.9 },
  ];
};

/** From each spot to the next, with the corners between them. The last leads back to the first. */
export type CatWays = readonly (readonly FloorPoint[])[];

const lengthOf = (way: readonly FloorPoint[]) =>
  way.slice(1).reduce((sum, { x, z }, index) => sum + hypot(x - way[index]!.x, z - way[index]!.z), 0);

function measured(ways: CatWays) {
  const legs = ways.map((way, index) => {
    const length = lengthOf(way);
    return {
      way,
      length,
      stay: CAT_STAY_SECONDS + (index % 3) * 3,
      walk: max(LEAST_WALK_SECONDS, length / CAT_WALK_SPEED),
    };
  });
  return { legs, cycle: legs.reduce((sum, { stay, walk }) => sum + stay + walk, 0) };
}
const rounds = new WeakMap<CatWays, ReturnType<typeof measured>>();
/** The same ways are asked about in each frame. */
function roundOf(ways: CatWays) {
  const known = rounds.get(ways) ?? measured(ways);
  rounds.set(ways, known);
  return known;
}

/** Where the cat is at any time: it rests, goes on to its next place, and eats at its second. */
export function officeResidentCatFrame(ways: CatWays, seconds: number): OfficeResidentCatFrame {
  const asleep = (position: FloorPoint, yaw: number): OfficeResidentCatFrame => ({
    position,
    yaw,
    mode: "sleeping",
    clipName: "Idle",
    playbackRate: 0.45,
  });
  const first = ways[0]?.[0] ?? { x: 0, z: 0 };
  if (ways.length < 2) return asleep(first, 0);
  const { legs, cycle } = roundOf(ways);
  let cursor = (((Number.isFinite(seconds) ? seconds : 0) % cycle) + cycle) % cycle;
  for (const [index, { way, length, stay, walk }] of legs.entries()) {
    const [from, next] = [way[0]!, way[1] ?? way[0]!];
    if (cursor < stay) {
      const still = asleep(from, headingOf(next.x - from.x, next.z - from.z));
      const isEating = index === 1 && cursor >= stay - MEAL_SECONDS;
      return isEating ? { ...still, mode: "eating", clipName: "Bite_Front", playbackRate: 0.55 } : still;
    }
    cursor -= stay;
    if (cursor < walk) {
      const share = min(1, cursor / walk);
      let left = share * share * (3 - 2 * share) * length;
      for (const [corner, to] of way.entries()) {
        const last = way[corner - 1];
        if (!last) continue;
        const piece = hypot(to.x - last.x, to.z - last.z);
        if (left > piece && corner < way.length - 1) {
          left -= piece;
          continue;
        }
        const along = piece > 0 ? min(1, left / piece) : 1;
        return {
          position: { x: last.x + (to.x - last.x) * along, z: last.z + (to.z - last.z) * along },
          yaw: headingOf(to.x - last.x, to.z - last.z),
          mode: "walking",
          clipName: "Walk",
          playbackRate: 0.88,
        };
      }
    }
    cursor -= walk;
  }
  return asleep(first, 0);
}
