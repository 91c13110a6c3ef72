import { projectTownActivityResources } from "../activities/resources.ts";
import { projectTownLayout } from "../application/projection.ts";
import { OFFICE_FLOOR_Y } from "../domain/dimensions.ts";
import type { Point } from "../domain/geometry.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import type { TownPlacementIssue } from "../editing/placement.ts";
import { townRoomOf } from "../editing/resize.ts";
import type { TownFurnitureCatalog } from "../modules/furniture.ts";
import { findTownWays } from "../walking/ways.ts";

/** Floor inside the entrance, from which every seat must be within reach. */
export const safeOriginsOf = ({ roomDepth }: OfficeRoomLayout): Point[] =>
  [-2.4, 0, 2.4].map((x) => ({ x, y: OFFICE_FLOOR_Y, z: roomDepth / 2 - 2.4 }));

/** A layout never changes, it is replaced: so its ways are looked at once, whoever asks. */
const known = new WeakMap<TownLayout, { stationCount: number; found: ReturnType<typeof findShutSeats> }>();
function shutSeats(layout: TownLayout, stationCount: number, catalog: TownFurnitureCatalog) {
  const before = known.get(layout);
  if (before?.stationCount === stationCount) return before.found;
  const found = findShutSeats(layout, stationCount, catalog).catch(() => undefined);
  known.set(layout, { stationCount, found });
  // Another try may find them.
  void found.then((shut) => shut ?? known.delete(layout));
  return found;
}

/** Undefined when the ways can't be found out. */
async function findShutSeats(
  layout: TownLayout,
  stationCount: number,
  catalog: TownFurnitureCatalog,
): Promise<ReadonlyMap<string, string> | undefined> {
  const room = townRoomOf(layout, stationCount);
  const ways = await findTownWays(projectTownLayout({ layout, catalog, room }), new AbortController().signal);
  if (!ways) return undefined;
  const origins = safeOriginsOf(room);
  const shut = projectTownActivityResources({ layout, catalog }).filter(
    ({ approach }) => !ways.isReachable(origins, approach),
  );
  ways.dispose();
  return new Map(shut.map(({ id, objectId }) => [id, objectId]));
}

/** What nobody could get to any more, in one issue. What was shut before doesn't count. */
export async function newlyUnreachable(
  layout: TownLayout,
  before: TownLayout,
  stationCount: number,
  catalog: TownFurnitureCatalog,
): Promise<TownPlacementIssue[]> {
  const shut = (one: TownLayout) => shutSeats(one, stationCount, catalog);
  const [now, then] = await Promise.all([shut(layout), shut(before)]);
  // Nobody knows whether all can be reached: that isn't a yes.
  if (!now || !then) return [{ code: "reachability-unavailable" }];
  const [objectId, ...otherObjectIds] = new Set([...now].flatMap(([id, own]) => (then.has(id) ? [] : [own])));
  return objectId === undefined ? [] : [{ code: "unreachable", objectId, otherObjectIds }];
}
