import {
  OFFICE_EXTERIOR_ROAD_ASSET_PATH,
  OFFICE_EXTERIOR_ROAD_CURVE_ASSET_PATH,
  officeExteriorRoadCorners,
  officeExteriorRoadNetworkTiles,
} from "../../../domain/street.ts";
import { officeExteriorLayout, type OfficeRoomLayout } from "../../../domain/room-layout.ts";
import type { ModelPlacement } from "./world.ts";

/** The street with its kerbs and lines, piece by piece. */
export function roadModels(room: OfficeRoomLayout): [path: string, placements: ModelPlacement[]][] {
  const exterior = officeExteriorLayout(room);
  const wide = exterior.roadWidth / 6;
  const at = (id: string, [x, y, z]: readonly [number, number, number], rotationY: number) => ({
    id,
    x,
    y,
    z,
    rotationY,
  });
  return [
    [
      OFFICE_EXTERIOR_ROAD_ASSET_PATH,
      officeExteriorRoadNetworkTiles(exterior).map(({ id, position, rotationY, scale }) => ({
        ...at(id, position, rotationY),
        scale,
      })),
    ],
    [
      OFFICE_EXTERIOR_ROAD_CURVE_ASSET_PATH,
      officeExteriorRoadCorners(exterior).map(({ id, position, rotationY }) => ({
        ...at(id, position, rotationY),
        scale: [wide, 1, wide] as const,
      })),
    ],
  ];
}
