import type { TownMovementIntent } from "../activities/movement.ts";
import type { TownSpatialProjection } from "../application/projection.ts";
import { apart, type Stance } from "../walking/legs.ts";
import { townNavigationObstacles, type TownObstacleProxy } from "../navigation/obstacles.ts";
import { turnedOffset } from "../domain/geometry.ts";
import type { Walkers } from "../walking/walkers.ts";
import type { TownWays } from "../walking/ways.ts";

/** Nobody gets farther in a second. */
const FARTHEST = 2.7;
const ON_FLOOR = 0.06;

const isIn = ({ centerX, centerZ, width, depth, rotationY }: TownObstacleProxy, { x, z }: Stance, by: number) => {
  const local = turnedOffset(x - centerX, z - centerZ, -rotationY);
  return Math.abs(local.x) < width / 2 - by && Math.abs(local.z) < depth / 2 - by;
};

/** A look at everybody: who stands in furniture, jumps, stands still on the way, or sits on somebody else? */
export function watching(
  { room, spatialObjects }: TownSpatialProjection,
  ways: TownWays,
  faults: string[],
  longestStandMs: number,
) {
  const solid = townNavigationObstacles(room, spatialObjects);
  const before = new Map<string, { stance: Stance; phase: string | undefined; since: number; at: number }>();
  const left = new Map<string, Set<string>>();
  return (walkers: Walkers, plans: ReadonlyMap<string, TownMovementIntent>, now: number): void => {
    const seated: [string, Stance][] = [];
    for (const [id, plan] of plans) {
      const stance = walkers.stanceOf(id, now);
      if (!stance) continue;
      const tell = (what: string) =>
        faults.push(
          `${now}: ${id} ${what} at ${stance.x.toFixed(2)}, ${stance.z.toFixed(2)} (${plan.phase} ${plan.interactionSlotId ?? ""})`,
        );
      const last = before.get(id);
      const far = last ? apart(last.stance, stance) : 0;
      if (last && now - last.at <= 1000 && far > FARTHEST) tell(`jumps ${far.toFixed(2)} m`);
      const since = last && far < 0.01 && last.phase === plan.phase ? last.since : now;
      before.set(id, { stance, phase: plan.phase, since, at: now });
      const isDue = plan.phase === "approaching" || plan.phase === "leaving";
      if (isDue && now - since > longestStandMs) tell(`stands still for ${(now - since) / 1000} s`);
      const used = plan.interactionSlotId ?? plan.resourceId;
      const object = used?.slice(0, used.lastIndexOf(":")) ?? "";
      const own = (left.get(id) ?? new Set()).add(object);
      left.set(id, own);
      if (stance.settled) {
        seated.push([id, stance]);
        continue;
      }
      const onFloor = ways.closest(stance);
      if (onFloor && apart(onFloor, stance) < ON_FLOOR) {
        left.set(id, new Set([object]));
        continue;
      }
      // Between floor and furniture: through nothing but what it uses or has used.
      const inside = solid.find((one) => isIn(one, stance, 0.02));
      if (inside && ![...own].some((one) => one && inside.id.startsWith(one))) tell(`stands in ${inside.id}`);
    }
    for (const [index, [id, one]] of seated.entries())
      for (const [otherId, other] of seated.slice(index + 1))
        if (apart(one, other) < 0.3) faults.push(`${now}: ${id} sits on ${otherId}`);
  };
}
