import {
  normalizeTownRotation,
  townLocalArea,
  townWorldPositionToLocal,
  type TownActivitySlot,
  type TownLocalArea,
} from "../domain/geometry.ts";
import type { OfficeInteractionSlot } from "../domain/interaction-slots.ts";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import type { TownFurnitureDefinition } from "./furniture.ts";

// The generated room told as furniture of the catalogue, so that a layout made from it can be changed like any other.

export const LEGACY_MINIMUM_FOOTPRINT = 0.08;
export const LEGACY_ENTRY_WALKWAY_WIDTH = 1.32;
export const LEGACY_ENTRY_WALKWAY_NEAR_EDGE_CLEARANCE = 0.6;

type Legacy = OfficeSpatialObject;
export interface LegacyGroup {
  groupId?: string;
  groupRoot?: boolean;
  groupType?: "workstation" | "meeting-table-set";
}
const { abs, max } = Math;

export function legacyGroup({ id, kind }: Pick<Legacy, "id" | "kind">): LegacyGroup {
  const station = /^station-(desk|chair|accessories)-(\d+)$/.exec(id);
  if (station)
    return { groupId: `workstation-${station[2]}`, groupRoot: station[1] === "desk", groupType: "workstation" };
  if (kind === "meeting-table")
    return {
      groupId: `meeting-${id.slice(13).replace(/^-/, "") || "0"}`,
      groupRoot: true,
      groupType: "meeting-table-set",
    };
  if (kind !== "meeting-chair") return {};
  return {
    groupId: `meeting-${/^meeting-chair-(\d+)-(?:front|back)-/.exec(id)?.[1] ?? "0"}`,
    groupRoot: false,
    groupType: "meeting-table-set",
  };
}

export function legacyObjectIsSystemManaged({ kind, zone, exterior }: Legacy): boolean {
  if (kind === "wall-window") return false;
  return (
    ["structure", "exterior", "entry"].includes(zone) ||
    (exterior === true && zone !== "restroom") ||
    ["restroom-wall", "restroom-door", "meeting-divider", "wall-sconce"].includes(kind)
  );
}

export function legacyPhysicalFootprint({ kind, scale: [scaleX, , scaleZ], footprint }: Legacy): TownLocalArea {
  const least = (value: number) => max(LEGACY_MINIMUM_FOOTPRINT, value);
  if (kind === "entry-walkway") {
    const near = LEGACY_ENTRY_WALKWAY_NEAR_EDGE_CLEARANCE;
    return townLocalArea(LEGACY_ENTRY_WALKWAY_WIDTH, least(abs(scaleZ) - near), 0, near / 2);
  }
  if (kind === "restroom-sidewalk") return townLocalArea(least(abs(scaleX)), least(abs(scaleZ)));
  return townLocalArea(
    least(footprint?.width ?? abs(scaleX) * LEGACY_MINIMUM_FOOTPRINT),
    least(footprint?.depth ?? abs(scaleZ) * LEGACY_MINIMUM_FOOTPRINT),
  );
}

export function slotOwner(activity: string, index: number, objects: readonly Legacy[]): Legacy | undefined {
  const named = (id: string) => objects.find((object) => object.id === id);
  const ofKind = (kind: string) => objects.filter((object) => object.kind === kind)[index];
  if (activity === "desk") return named(`station-chair-${index}`);
  if (activity === "meeting") return ofKind("meeting-chair");
  if (activity === "lounge") return named("lounge-sofa");
  if (activity === "coffee") return named("utility-coffee-counter");
  if (activity === "treadmill") return ofKind("gym-treadmill");
  if (activity === "workout") return named("gym-exercise-mats");
  if (activity === "restroom") return named(`restroom-toilet-${index}`);
  return activity === "smoking" ? named("entry-bench") : undefined;
}

const capabilities: Record<string, string> = {
  desk: "workstation.typing",
  meeting: "seat.meeting",
  lounge: "seat.lounge",
  coffee: "station.coffee",
  treadmill: "equipment.treadmill",
  barbell: "equipment.barbell",
  workout: "surface.exercise-mat",
  restroom: "seat.restroom",
  smoking: "seat.entry-bench",
};
const clearances: Record<string, readonly [width: number, depth: number]> = {
  desk: [1.05, 1.45],
  meeting: [0.9, 0.9],
  lounge: [0.72, 0.72],
  coffee: [0.8, 0.8],
  treadmill: [0.9, 0.9],
  barbell: [1.6, 0.9],
  workout: [0.8, 0.8],
  restroom: [0.8, 0.8],
  smoking: [0.7, 0.7],
};

/** A place of the room, seen from the piece that it belongs to. */
export function localSlotDefinition(
  { position: [x, y, z], rotationY }: Legacy,
  own: OfficeInteractionSlot,
): TownActivitySlot | undefined {
  const capability = capabilities[own.activity];
  if (!capability) return undefined;
  const transform = { position: { x, y, z }, rotationY };
  const localApproach = townWorldPositionToLocal(own.approach, transform);
  const [width, depth] = clearances[own.activity] ?? [1, 1];
  return {
    id: own.id,
    capability,
    localDestination: townWorldPositionToLocal(own.destination, transform),
    localApproach,
    localRotationY: normalizeTownRotation(own.rotationY - rotationY),
    surface: own.surface,
    ...(own.transitionMode ? { transitionMode: own.transitionMode } : {}),
    reservationGroup: own.reservationGroup,
    clearance: townLocalArea(width, depth, localApproach.x, localApproach.z),
  };
}

/** A thing that no catalogue offers has a definition of its own, told apart by its id. */
export const legacyDefinitionId = ({ id }: Pick<Legacy, "id">): string => `legacy:${id}`;

const stable: Record<string, string> = {
  "station-desk": "workstation-desk",
  "station-chair": "workstation-chair",
  "station-accessories": "workstation-accessories",
  "meeting-table": "meeting-table",
  "lounge-sofa": "sofa-three-seat",
  "lounge-table": "coffee-table-oval",
  "lounge-lamp": "floor-lamp",
  "entry-bench": "entry-bench",
  "wall-window": "wall-window",
  "utility-bookshelf": "detective-bookshelf",
  "utility-storage": "detective-lockers",
  "utility-fridge": "kitchen-fridge",
  "utility-water-cooler": "water-cooler",
  "utility-coffee-counter": "coffee-counter",
  "utility-wall-cabinet": "wall-cabinet",
  "gym-treadmill": "treadmill",
  "gym-exercise-mats": "exercise-mat",
  "gym-barbell-station": "barbell",
  "gym-wall-television": "wall-television",
  "restroom-toilet": "toilet",
  "restroom-sink": "sink",
  "restroom-mirror": "mirror",
  "restroom-toilet-paper": "toilet-paper",
};
/** Furniture is stored by its type, never by the number of a desk: a saved office must open whatever the present roster is. */
export function stableDefinitionId(object: Legacy, all: readonly Legacy[]): string {
  if (object.kind === "meeting-chair") {
    const { groupId } = legacyGroup(object);
    const index = all
      .filter((other) => other.kind === "meeting-chair" && legacyGroup(other).groupId === groupId)
      .findIndex(({ id }) => id === object.id);
    return `catalog:meeting-chair-${max(0, index) % 6}`;
  }
  if (object.kind === "plant")
    return object.model === "plant-succulent" ? "catalog:plant-succulent" : "catalog:plant-broadleaf";
  return Object.hasOwn(stable, object.kind) ? `catalog:${stable[object.kind]}` : legacyDefinitionId(object);
}

const legacyWalkablePresentationSurface = ({ kind }: Legacy) => /crosswalk|walkway|sidewalk/.test(kind);
const legacyWallMounted = ({ kind, wallMounted }: Legacy) => wallMounted === true || kind === "wall-sconce";
const legacyLightFixture = ({ kind }: Legacy) => kind === "lounge-lamp" || kind === "wall-sconce";

export function legacyFurnitureDefinition(
  object: Legacy,
  activitySlots: readonly TownActivitySlot[],
  groupType?: string,
): TownFurnitureDefinition {
  const { kind, zone, model } = object;
  const isMovable = kind !== "restroom-crosswalk";
  return {
    id: legacyDefinitionId(object),
    name: kind,
    category: zone,
    visual: { assetId: model ?? kind, ...(model ? { modelKey: model } : {}), legacyKind: kind },
    physicalFootprint: legacyPhysicalFootprint(object),
    placementScope: "any",
    ...(legacyWalkablePresentationSurface(object) ? { collisionMode: "none" } : {}),
    ...(activitySlots.length ? { activitySlots } : {}),
    ...(groupType ? { group: { type: groupType, mode: "fixed" } } : {}),
    ...(legacyWallMounted(object) ? { wallMounted: true } : {}),
    movable: isMovable,
    rotatable: isMovable,
    ...(legacyLightFixture(object) ? { lightFixture: true } : {}),
  };
}
