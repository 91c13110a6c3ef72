import { townLocalAreaToWorld, townWorldAreasOverlap, type TownWorldArea } from "../domain/geometry.ts";
import type { TownLayout, TownLayoutObject } from "../domain/layout-record.ts";
import {
  townFurnitureBlocksMovement,
  townFurnitureGeometryTransform,
  type TownFurnitureCatalog,
} from "../modules/furniture.ts";

/** What a placed object covers, and what must stay free for its users. */
export interface TownObjectAreas {
  object: TownLayoutObject;
  physical: TownWorldArea;
  activity: TownWorldArea[];
  blocks: boolean;
}
/** A placed object never changes, it is replaced: so what it covers is reckoned once, however often pieces are tried. */
const known = new WeakMap<TownFurnitureCatalog, WeakMap<TownLayoutObject, TownObjectAreas | null>>();
export function objectAreas(object: TownLayoutObject, catalog: TownFurnitureCatalog): TownObjectAreas | null {
  const areas = known.get(catalog) ?? new WeakMap<TownLayoutObject, TownObjectAreas | null>();
  known.set(catalog, areas);
  const found = areas.get(object);
  if (found !== undefined) return found;
  const made = reckonedAreas(object, catalog);
  areas.set(object, made);
  return made;
}
function reckonedAreas(object: TownLayoutObject, catalog: TownFurnitureCatalog): TownObjectAreas | null {
  const definition = catalog.get(object.definitionId);
  if (!definition) return null;
  const transform = townFurnitureGeometryTransform(definition, object);
  const clearances = [
    ...(definition.interactionClearance ?? []),
    ...(definition.activitySlots ?? []).flatMap(({ clearance }) => clearance ?? []),
  ];
  return {
    object,
    physical: townLocalAreaToWorld(definition.physicalFootprint, transform),
    activity: clearances.map((area) => townLocalAreaToWorld(area, transform)),
    blocks: townFurnitureBlocksMovement(definition),
  };
}

/** Pairs of pieces of which one stands in the other, or before a seat of the other. Members of one group belong together. */
export function obstructedObjects(
  { objects }: Pick<TownLayout, "objects">,
  catalog: TownFurnitureCatalog,
): [by: string, of: string][] {
  const areas = objects.flatMap((object) => objectAreas(object, catalog) ?? []);
  const areTogether = (one: TownObjectAreas, other: TownObjectAreas) =>
    one.object.groupId !== undefined && one.object.groupId === other.object.groupId;
  return areas.flatMap((one, index) =>
    areas.flatMap((other, at): [string, string][] => {
      if (one === other || !one.blocks || areTogether(one, other)) return [];
      const isInside = at > index && other.blocks && townWorldAreasOverlap(one.physical, other.physical);
      const isBefore = other.activity.some((area) => townWorldAreasOverlap(one.physical, area));
      return isInside || isBefore ? [[one.object.id, other.object.id]] : [];
    }),
  );
}
