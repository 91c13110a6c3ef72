import * as size from "../domain/dimensions.ts";
import type { Point } from "../domain/geometry.ts";
import { officeInteractionSlots } from "../domain/interaction-slots.ts";
import {
  townBoundsOfSize,
  townLayoutObjectIsSystemManaged,
  type TownLayout,
  type TownLayoutObject,
  type TownLayoutRug,
} from "../domain/layout-record.ts";
import { officeRoomLayout, officeRoomLayoutAtDimensions, type OfficeRoomLayout } from "../domain/room-layout.ts";
import { officeSpatialObjects } from "../domain/room-objects.ts";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import { officeFloorSurfacePlacements, officeZoneRugStyleId } from "../domain/surfaces.ts";
import { placeItemParts, townOfficeCatalogItem } from "../modules/catalog-items.ts";
import {
  createTownFurnitureCatalog,
  point,
  type TownFurnitureCatalog,
  type TownFurnitureDefinition,
  type TownOfficeObjectItem,
} from "../modules/furniture.ts";
import {
  legacyFurnitureDefinition,
  legacyGroup,
  legacyObjectIsSystemManaged,
  localSlotDefinition,
  slotOwner,
  stableDefinitionId,
} from "../modules/legacy.ts";
import { appendTownOfficeModuleDefaultLayoutObjects, TOWN_FURNITURE_CATALOG } from "../modules/registry.ts";

/** The office as it is built for its agents. It is the default, and what every other layout falls back to. */
export const TOWN_DEFAULT_LAYOUT_V1_ID = "town-default-v1";
export const TOWN_DEFAULT_LAYOUT_V2_ID = "town-default-v2";

const { ceil, floor, max, min, PI, sqrt } = Math;

/** Walls and fences are as long as the room; their definition is a metre long, and the object's scale does the rest. */
const stretchedKinds = ["office-envelope-wall", "forecourt-fence"];
const isStretched = ({ kind }: OfficeSpatialObject) => stretchedKinds.includes(kind);

/** Pieces of the generated room that no catalogue offers, for every size that the room can have. */
function legacyDefinitions(): TownFurnitureDefinition[] {
  const room = officeRoomLayout(size.OFFICE_MAXIMUM_STATIONS);
  const objects = officeSpatialObjects(room, size.OFFICE_MAXIMUM_STATIONS);
  const slots = officeInteractionSlots(room, size.OFFICE_MAXIMUM_STATIONS);
  return objects
    .filter((object) => stableDefinitionId(object, objects).startsWith("legacy:"))
    .map((object) => {
      const own = slots
        .filter(({ activity, slot }) => slotOwner(activity, slot, objects) === object)
        .flatMap((slot) => localSlotDefinition(object, slot) ?? []);
      const definition = legacyFurnitureDefinition(object, own, legacyGroup(object).groupType);
      if (!isStretched(object)) return definition;
      const isAlongZ = object.id.endsWith("left") && object.kind === "office-envelope-wall";
      const thick = object.kind === "office-envelope-wall" ? size.OFFICE_WALL_THICKNESS : 0.08;
      const [width, depth] = isAlongZ ? [thick, 1] : [1, thick];
      return {
        ...definition,
        physicalFootprint: { width, depth, offsetX: 0, offsetZ: 0 },
        instanceScaleAffectsGeometry: true,
      };
    });
}
/** All that a layout can name: the catalogue's furniture, and what the room itself consists of. */
export const OFFICE_FURNITURE_CATALOG: TownFurnitureCatalog = createTownFurnitureCatalog([
  ...TOWN_FURNITURE_CATALOG.values(),
  ...legacyDefinitions(),
]);

function stretchOf({ kind, id, footprint, scale }: OfficeSpatialObject): Point | undefined {
  if (kind === "office-envelope-wall")
    return id.endsWith("left") ? point(1, 1, footprint!.depth) : point(footprint!.width, 1, 1);
  if (kind === "forecourt-fence") return point(scale[0], 1, 1);
  return kind === "plant" ? point(...scale) : undefined;
}

function layoutObjectsOf(objects: readonly OfficeSpatialObject[]): TownLayoutObject[] {
  return objects.map((object) => {
    const { groupId, groupRoot } = legacyGroup(object);
    const scale = stretchOf(object);
    const [x, y, z] = object.position;
    return {
      id: object.id,
      definitionId: stableDefinitionId(object, objects),
      position: point(x, y, z),
      rotationY: object.rotationY,
      ...(scale ? { scale } : {}),
      ...(groupId ? { groupId } : {}),
      ...(groupRoot ? { groupRoot: true } : {}),
      ...(legacyObjectIsSystemManaged(object) ? { systemManaged: true } : {}),
    };
  });
}

const zoneRugs = (room: OfficeRoomLayout): TownLayoutRug[] =>
  officeFloorSurfacePlacements(room).flatMap(({ id, zone, position: [x, z], size: [width, depth] }) =>
    zone === "base"
      ? []
      : [
          {
            id: `rug-${id}`,
            styleId: officeZoneRugStyleId(zone),
            position: point(x, size.OFFICE_FLOOR_Y, z),
            rotationY: 0,
            width,
            depth,
          },
        ],
  );

const systemLayout = (
  id: string,
  name: string,
  width: number,
  depth: number,
): Omit<TownLayout, "objects" | "rugs"> => ({
  schemaVersion: 1,
  id,
  ownerId: null,
  name,
  kind: "system",
  revision: 1,
  bounds: townBoundsOfSize(width, depth),
  gridSize: size.OFFICE_LAYOUT_GRID_SIZE,
});

export function townLayoutFromOfficeRoomLayout(room: OfficeRoomLayout, stationCount: number): TownLayout {
  const frame = systemLayout(TOWN_DEFAULT_LAYOUT_V1_ID, "Tolv office", room.roomWidth, room.roomDepth);
  return {
    ...frame,
    objects: appendTownOfficeModuleDefaultLayoutObjects(
      [...layoutObjectsOf(officeSpatialObjects(room, stationCount)), ...wallPictures(room)],
      { bounds: frame.bounds, stationCount },
    ),
    rugs: zoneRugs(room),
  };
}
/** An empty back wall is all that one would see of it. */
const wallPictures = ({ roomWidth, roomDepth }: OfficeRoomLayout): TownLayoutObject[] => [
  ...placedBackWallObject("picture-chart", "wall-chart", 4.3 - roomWidth / 2, -roomDepth / 2),
  ...placedBackWallObject("picture-certificate", "wall-certificate", 6.2 - roomWidth / 2, -roomDepth / 2),
];
export const townDefaultLayoutV1 = (stationCount: number): TownLayout =>
  townLayoutFromOfficeRoomLayout(officeRoomLayout(stationCount), stationCount);

// The second layout: desks face each other in rows behind, and people meet in front.

export interface TownDefaultLayoutPlacement {
  id: string;
  itemId: string;
  position: Point;
  rotationY?: number;
}

export const workstationColumnCount = (count: number): number => min(10, max(3, ceil(sqrt(count * 1.6))));

export function townDefaultLayoutV2MinimumDepth(stationCount: number): number {
  const count = max(size.REFERENCE_WORKSTATION_COUNT, stationCount);
  const rows = ceil(count / workstationColumnCount(count));
  return max(
    size.TOWN_DEFAULT_LAYOUT_V2_MINIMUM_SIZE.depth,
    2 * (4.2 + (rows - 1) * size.REFERENCE_WORKSTATION_SPACING_Z + 1.4),
  );
}
const minimumWidth = (stationCount: number) =>
  max(
    size.TOWN_DEFAULT_LAYOUT_V2_MINIMUM_SIZE.width,
    workstationColumnCount(max(size.REFERENCE_WORKSTATION_COUNT, stationCount)) * size.REFERENCE_WORKSTATION_SPACING_X +
      3.6,
  );

const objectItem = (itemId: string): TownOfficeObjectItem | undefined => {
  const item = townOfficeCatalogItem(itemId);
  return item?.kind === "object" ? item : undefined;
};
export function placedCatalogObject({
  id,
  itemId,
  position,
  rotationY = 0,
}: TownDefaultLayoutPlacement): TownLayoutObject[] {
  const item = objectItem(itemId);
  const groupId = `${TOWN_DEFAULT_LAYOUT_V2_ID}:${id}`;
  return item ? placeItemParts(item, position, rotationY, groupId, (index) => `${groupId}:${index}`) : [];
}

function wallRoot(itemId: string): TownFurnitureDefinition | undefined {
  const parts = objectItem(itemId)?.parts ?? [];
  const root = TOWN_FURNITURE_CATALOG.get((parts.find(({ groupRoot }) => groupRoot) ?? parts[0])?.definitionId ?? "");
  return root?.wallMounted ? root : undefined;
}
/** From a wall's middle line to the middle of what hangs on it. */
const outOfWall = ({ physicalFootprint: { depth }, wallOpening }: TownFurnitureDefinition): number =>
  depth / 2 + (wallOpening ? 0 : size.OFFICE_WALL_THICKNESS / 2);
export function placedBackWallObject(id: string, itemId: string, x: number, backZ: number): TownLayoutObject[] {
  const root = wallRoot(itemId);
  return root
    ? placedCatalogObject({
        id,
        itemId,
        position: point(x, root.wallMountHeight ?? 0, backZ + outOfWall(root)),
      })
    : [];
}
export function placedLeftWallObject(id: string, itemId: string, leftX: number, z: number): TownLayoutObject[] {
  const root = wallRoot(itemId);
  return root
    ? placedCatalogObject({
        id,
        itemId,
        position: point(leftX + outOfWall(root), root.wallMountHeight ?? 0, z),
        rotationY: PI / 2,
      })
    : [];
}
export const placedWallSegment = (
  id: string,
  finish: string,
  x: number,
  z: number,
  length: number,
  rotationY = 0,
): TownLayoutObject => ({
  id: `${TOWN_DEFAULT_LAYOUT_V2_ID}:wall:${id}`,
  definitionId: finish === "solid-wood" ? "catalog:partition-wall-solid-wood" : "catalog:partition-wall-white",
  position: point(x, 0, z),
  rotationY,
  scale: point(length / size.OFFICE_PARTITION_WALL_BASE_LENGTH, 1, 1),
  wallDisplayMode: "full",
});

export function workstationPlacements(stationCount: number, backZ: number): TownLayoutObject[] {
  const count = max(size.REFERENCE_WORKSTATION_COUNT, stationCount);
  const columns = workstationColumnCount(count);
  const first = min(-5.8, backZ + 4.2);
  return Array.from({ length: count }, (_, index) => {
    const row = floor(index / columns);
    const inRow = min(columns, count - row * columns);
    const column = index - row * columns;
    return placedCatalogObject({
      id: `workstation-${index}`,
      itemId: "workstation-straight-set",
      position: point(
        (column - (inRow - 1) / 2) * size.REFERENCE_WORKSTATION_SPACING_X,
        0,
        first + row * size.REFERENCE_WORKSTATION_SPACING_Z,
      ),
      rotationY: row % 2 ? PI : 0,
    });
  }).flat();
}

/** Only the first layout has them: the second one has walls of its own. */
const isMeetingDivider = ({ id }: Pick<TownLayoutObject, "id">) => id.startsWith("meeting-divider");

/** The ground of the second layout's room; its town is the same as everywhere. */
export function townDefaultLayoutV2Room(stationCount: number): OfficeRoomLayout {
  return officeRoomLayoutAtDimensions(officeRoomLayout(stationCount), {
    width: minimumWidth(stationCount),
    depth: townDefaultLayoutV2MinimumDepth(stationCount),
  });
}

export function townDefaultLayoutV2(stationCount: number): TownLayout {
  const room = townDefaultLayoutV2Room(stationCount);
  const frame = systemLayout(TOWN_DEFAULT_LAYOUT_V2_ID, "Tolv studio", room.roomWidth, room.roomDepth);
  const { minX: left, maxX: right, minZ: back, maxZ: front } = frame.bounds;
  const place = (id: string, itemId: string, x: number, z: number, rotationY = 0) =>
    placedCatalogObject({ id, itemId, position: point(x, 0, z), rotationY });
  // Rooms that stand for themselves come from the generated office: its shell, the restroom across the street, the bench.
  const shell = layoutObjectsOf(officeSpatialObjects(room, 0)).filter(
    (object) => (object.systemManaged && !isMeetingDivider(object)) || object.id.startsWith("restroom"),
  );
  const meeting = { x: left + 4.6, z: front - 3.9 };
  const objects = [
    ...shell,
    ...workstationPlacements(stationCount, back),
    // A meeting room in the corner, open towards the entrance.
    ...place("meeting", "meeting-set", meeting.x, meeting.z),
    placedWallSegment("meeting-back", "solid-wood", left + 4.42, front - 7.56, 8.64),
    placedWallSegment("meeting-side", "solid-wood", left + 8.8, front - 5.28, 4.32, PI / 2),
    // One lounges beside the entrance, with the sofa's back to the garden.
    ...place("sofa", "sofa-three-seat", right - 0.75, front - 2.7, -PI / 2),
    ...place("coffee-table", "coffee-table-oval", right - 3.2, front - 2.7, PI / 2),
    ...place("lamp", "floor-lamp", right - 0.6, front - 0.7),
    ...place("treadmill-0", "treadmill", 6, front - 1.1),
    ...place("treadmill-1", "treadmill", 6, front - 2.9),
    ...place("mat", "exercise-mat", 5.8, front - 4.9),
    // The kitchen leans on the back wall.
    ...place("fridge", "kitchen-fridge", -3.1, back + 0.5),
    ...place("coffee", "coffee-counter", -1.5, back + 0.5),
    ...place("water", "water-cooler", 0.1, back + 0.42),
    ...place("books", "detective-bookshelf", 2.6, back + 0.4),
    ...place("lockers", "detective-lockers", 4.1, back + 0.42),
    ...placedBackWallObject("television", "wall-television", 7.4, back),
    ...placedBackWallObject("chart", "wall-chart", -6.3, back),
    ...[back + 2.2, back + 5.4, front - 3.9].flatMap((z, index) =>
      placedLeftWallObject(`window-${index}`, "wall-window", left, z),
    ),
    ...place("plant-0", "plant-broadleaf", left + 0.9, back + 0.9),
    ...place("plant-1", "plant-broadleaf", right - 0.9, back + 0.9),
    ...place("plant-2", "plant-succulent", left + 9.5, front - 0.8),
  ];
  const rug = (id: string, styleId: string, x: number, z: number, width: number, depth: number): TownLayoutRug => ({
    id: `${TOWN_DEFAULT_LAYOUT_V2_ID}:rug:${id}`,
    styleId,
    position: point(x, size.OFFICE_FLOOR_Y, z),
    rotationY: 0,
    width,
    depth,
  });
  return {
    ...frame,
    objects: appendTownOfficeModuleDefaultLayoutObjects(objects, { bounds: frame.bounds, stationCount }),
    rugs: [
      rug("meeting", "rug-blue", meeting.x, meeting.z, 6.12, 4.68),
      rug("lounge", "rug-warm", right - 2.6, front - 2.7, 4.32, 4.32),
    ],
  };
}

/** From which layout an office was made: its pieces tell. The first one has only its pictures from the second. */
export const townSourceLayoutId = (objects: readonly Pick<TownLayoutObject, "id">[]): string =>
  objects.some(({ id }) => /^town-default-v2:(?!picture-)/.test(id))
    ? TOWN_DEFAULT_LAYOUT_V2_ID
    : TOWN_DEFAULT_LAYOUT_V1_ID;

/** What the system keeps in an office of these bounds, with these objects in it. */
export const townSystemObjects = (
  bounds: TownLayout["bounds"],
  stationCount: number,
  objects: readonly Pick<TownLayoutObject, "id">[] = [],
): TownLayoutObject[] => {
  const room = officeRoomLayoutAtDimensions(officeRoomLayout(stationCount), {
    width: bounds.maxX - bounds.minX,
    depth: bounds.maxZ - bounds.minZ,
  });
  const isSecond = townSourceLayoutId(objects) === TOWN_DEFAULT_LAYOUT_V2_ID;
  return townLayoutFromOfficeRoomLayout(room, stationCount).objects.filter(
    (object) =>
      (townLayoutObjectIsSystemManaged(object) || object.editable === true) && !(isSecond && isMeetingDivider(object)),
  );
};
