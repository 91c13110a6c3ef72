import { townLocalPositionToWorld, type Point } from "../domain/geometry.ts";
import type { TownLayoutObject, TownLayoutRug } from "../domain/layout-record.ts";
import {
  furnitureCategories,
  point,
  type TownFurnitureCategory,
  type TownFurnitureDefinition,
  type TownOfficeCatalogItem,
  type TownOfficeObjectItem,
  type TownOfficeRugItem,
} from "./furniture.ts";
import { appendTownOfficeModuleCatalogItems, TOWN_FURNITURE_CATALOG } from "./registry.ts";
import { rugItems, standardSets } from "./standard.ts";

const isItemCategory = (category: string): category is TownFurnitureCategory =>
  (furnitureCategories as readonly string[]).includes(category);

/** A piece that can be chosen alone. Members of a set can't. */
export function standaloneOfficeCatalogItem(definition: TownFurnitureDefinition): TownOfficeObjectItem | null {
  const { id, category, group, editorVisible, lightFixture, wallSegment, instanceScaleAffectsGeometry } = definition;
  if (group || editorVisible === false) return null;
  if (!id.startsWith("catalog:")) throw new Error(`Standalone office furniture must use a catalog id: ${id}`);
  if (!isItemCategory(category)) throw new Error(`Unsupported office furniture category: ${category}`);
  return {
    id: id.slice(8),
    kind: "object",
    category,
    ...(lightFixture ? { lightFixture } : {}),
    parts: [
      {
        definitionId: id,
        localPosition: point(0, 0, 0),
        groupRoot: true,
        ...(wallSegment && instanceScaleAffectsGeometry
          ? { scale: point(1, 1, 1), wallDisplayMode: "full" as const }
          : {}),
      },
    ],
  };
}

/** All that the editor offers. */
export const TOWN_OFFICE_CATALOG_ITEMS: readonly TownOfficeCatalogItem[] = [
  ...appendTownOfficeModuleCatalogItems(standardSets),
  ...[...TOWN_FURNITURE_CATALOG.values()].map(standaloneOfficeCatalogItem).filter((item) => item !== null),
  ...rugItems,
];
const itemsById = new Map(TOWN_OFFICE_CATALOG_ITEMS.map((item) => [item.id, item]));
export const townOfficeCatalogItem = (id: string): TownOfficeCatalogItem | undefined => itemsById.get(id);

/** Fresh also beside what another window or an earlier start of the application placed. */
export const nextPlacementId = (prefix: string): string => `${prefix}:${crypto.randomUUID().slice(0, 13)}`;

/** The parts of an item as objects of one group. */
export function placeItemParts(
  item: TownOfficeObjectItem,
  position: Point,
  rotationY: number,
  groupId: string,
  objectId: (index: number) => string,
): TownLayoutObject[] {
  return item.parts.map(
    ({ definitionId, localPosition, localRotationY = 0, groupRoot, scale, wallDisplayMode }, index) => ({
      id: objectId(index),
      definitionId,
      position: townLocalPositionToWorld(localPosition, { position, rotationY }),
      rotationY: rotationY + localRotationY,
      ...(scale ? { scale: { ...scale } } : {}),
      ...(wallDisplayMode ? { wallDisplayMode } : {}),
      groupId,
      ...(groupRoot ? { groupRoot } : {}),
    }),
  );
}
export const instantiateTownOfficeObjectItem = (
  item: TownOfficeObjectItem,
  position: Point,
  rotationY: number,
): TownLayoutObject[] =>
  placeItemParts(item, position, rotationY, nextPlacementId(`group:${item.id}`), (index) =>
    nextPlacementId(`object:${item.id}:${index}`),
  );

export const instantiateTownOfficeRugItem = (
  { id, defaultWidth, defaultDepth }: TownOfficeRugItem,
  position: Point,
  rotationY: number,
): TownLayoutRug => ({
  id: nextPlacementId(`rug:${id}`),
  styleId: id,
  position: { ...position },
  rotationY,
  width: defaultWidth,
  depth: defaultDepth,
});
