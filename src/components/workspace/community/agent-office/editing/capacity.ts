import { townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { OFFICE_RESIZE_STEP } from "../domain/dimensions.ts";
import { townLayoutOfficeSize, type TownLayout, type TownLayoutObject } from "../domain/layout-record.ts";
import type { TownFurnitureCatalog } from "../modules/furniture.ts";
import { groupOf, townWorkstations } from "./draft.ts";
import { officePlacementContext, validateTownPlacement } from "./placement.ts";
import { resizedOffice, townRoomOf, type TownOfficeSizeLimits } from "./resize.ts";

const GRID = { x: 1.8, z: 1.6 };

/**
 * The same layout with a desk for everybody. Nothing of the user's is moved: new desks stand where there is room, and
 * the office grows when there is none. Undefined when even the largest office has too little room.
 */
export function withWorkstations(
  layout: TownLayout,
  stationCount: number,
  limits: TownOfficeSizeLimits,
  catalog: TownFurnitureCatalog,
): TownLayout | undefined {
  let missing = stationCount - townWorkstations(layout, catalog).length;
  if (missing <= 0) return layout;
  const model = townDefaultLayoutV1(stationCount);
  const [desk] = townWorkstations(model, catalog);
  const parts = desk ? groupOf(model, desk.id) : [];
  if (!desk) return undefined;
  let grown = layout;
  while (missing > 0) {
    const context = officePlacementContext(townRoomOf(grown, stationCount), catalog);
    const { width, depth } = townLayoutOfficeSize(grown);
    const added: TownLayoutObject[] = [];
    for (let z = -depth / 2 + 1.6; z < depth / 2 - 2 && missing > 0; z += GRID.z)
      for (let x = -width / 2 + 1.6; x < width / 2 - 1.4 && missing > 0; x += GRID.x) {
        const id = `desk:${crypto.randomUUID().slice(0, 13)}`;
        const placed = parts.map((part, index): TownLayoutObject => ({
          ...structuredClone(part),
          id: `${id}:${index}`,
          groupId: id,
          position: {
            x: x + part.position.x - desk.position.x,
            y: part.position.y,
            z: z + part.position.z - desk.position.z,
          },
        }));
        const now = { objects: [...grown.objects, ...added] };
        if (validateTownPlacement(now, placed, context).length) continue;
        added.push(...placed);
        missing--;
      }
    grown = { ...grown, objects: [...grown.objects, ...added] };
    if (missing <= 0) return grown;
    const { maximum } = limits;
    if (width >= maximum.width - 0.01 && depth >= maximum.depth - 0.01) return undefined;
    const wished = { width: width + OFFICE_RESIZE_STEP, depth: depth + OFFICE_RESIZE_STEP };
    grown = resizedOffice(grown, wished, { limits, stationCount, catalog });
  }
  return grown;
}
