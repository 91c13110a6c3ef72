import type { TownNoTargetZone } from "../application/projection.ts";
import type { Point } from "../domain/geometry.ts";

/** So far beyond the edge lies a place that was pushed out. */
const NO_TARGET_EDGE_CLEARANCE = 0.04;
const PASSES = 3;

/** Nobody stays in a doorway, or where furniture stands: the nearest edge is the way out. */
export function projectTownPositionOutsideNoTargetZones(
  position: Readonly<Point>,
  zones: readonly Pick<TownNoTargetZone, "center" | "halfWidth" | "halfDepth">[],
): Point {
  const at = { ...position };
  for (let pass = 0; pass < PASSES; pass++) {
    let hasMoved = false;
    for (const { center, halfWidth, halfDepth } of zones) {
      const [dx, dz] = [at.x - center.x, at.z - center.z];
      if (Math.abs(dx) > halfWidth || Math.abs(dz) > halfDepth) continue;
      const ways = [halfWidth + dx, halfWidth - dx, halfDepth + dz, halfDepth - dz];
      const side = ways.indexOf(Math.min(...ways));
      const out = (half: number) => (side % 2 ? 1 : -1) * (half + NO_TARGET_EDGE_CLEARANCE);
      if (side < 2) at.x = center.x + out(halfWidth);
      else at.z = center.z + out(halfDepth);
      hasMoved = true;
    }
    if (!hasMoved) break;
  }
  return at;
}
