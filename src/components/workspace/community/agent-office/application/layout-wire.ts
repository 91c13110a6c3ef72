import { OFFICE_LAYOUT_GRID_SIZE, OFFICE_RESTROOM_MIRROR_Y, TOWN_LAYOUT_LIMITS } from "../domain/dimensions.ts";
import type { Point } from "../domain/geometry.ts";
import {
  townLayoutObjectIsSystemManaged,
  type TownLayout,
  type TownLayoutBounds,
  type TownLayoutObject,
} from "../domain/layout-record.ts";
import type { OfficeWallDisplayMode } from "../domain/spatial-object.ts";
import type { TownFurnitureCatalog } from "../modules/furniture.ts";

// Layouts as the cloud keeps them. What comes from outside passes a guard that never throws, then a reader that may.

type WireVector = { x: number; y: number; z: number };
interface WireObject {
  id: string;
  definition_id: string;
  position: WireVector;
  rotation_y: number;
  scale?: WireVector;
  group_id?: string;
  group_root?: boolean;
  wall_display_mode?: string;
}
interface WireRug {
  id: string;
  definition_id: string;
  position: WireVector;
  rotation_y: number;
  size: { width: number; depth: number };
}
export interface TownLayoutCloudPayload {
  schema_version: 1;
  bounds?: { min_x: number; max_x: number; min_z: number; max_z: number };
  grid_size?: number;
  objects: WireObject[];
  rugs: WireRug[];
  lights: { id: string; object_id: string }[];
}
export interface AgentOfficeLayout {
  id: string;
  name: string;
  source_layout_id?: string;
  is_system: boolean;
  is_default: boolean;
  deletable: boolean;
  editable: boolean;
  schema_version: 1;
  payload: TownLayoutCloudPayload;
  revision: number;
  created_at: string;
  updated_at: string;
}

export const CACHE_MAX_RAW_OBJECTS = 640;
export const CACHE_MAX_RUGS = 24;
export const CACHE_MAX_LIGHTS = 24;
const ENVELOPE = 256;
const wallDisplayModes: readonly unknown[] = ["full", "plinth", "hidden"] satisfies OfficeWallDisplayMode[];

const { abs, ceil } = Math;
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);
const isNumber = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);
const isText = (value: unknown): value is string => typeof value === "string";
const isAbsentOr = (is: (value: unknown) => boolean, value: unknown) => value === undefined || is(value);
const isFlag = (value: unknown) => typeof value === "boolean";
export const isLayoutIdentifier = (value: unknown): value is string =>
  isText(value) && /^[\w][\w.:#@/-]{0,159}$/.test(value);
export const isLayoutName = (value: unknown): value is string =>
  isText(value) && value.trim().length > 0 && Array.from(value).length <= 80;

/** What doesn't depend on the user's taste: the town, which the system keeps, and the desks that the roster asks for. */
function givenObjects(objects: readonly TownLayoutObject[]): ReadonlySet<TownLayoutObject> {
  const workstations = new Set(
    objects
      .filter(({ definitionId, groupRoot }) => groupRoot && /workstation.*desk$|gaming-workstation$/.test(definitionId))
      .map(({ groupId }) => groupId),
  );
  return new Set(
    objects.filter((one) => townLayoutObjectIsSystemManaged(one) || (one.groupId && workstations.has(one.groupId))),
  );
}
const setsOf = (objects: readonly TownLayoutObject[]): number =>
  new Set(objects.map(({ id, groupId }) => groupId || `:${id}`)).size;

/** A set counts once, and so does all that is given, as it can travel in one. */
export function townLayoutFurnitureCount(objects: readonly TownLayoutObject[]): number {
  const given = givenObjects(objects);
  return setsOf(objects.filter((object) => !given.has(object))) + (given.size ? 1 : 0);
}

/**
 * The cloud takes no more sets than a large team has desks. Where that is too little, all that is given travels in one
 * set, and each id says to which set its object belongs.
 */
const TOGETHER = "together@";
function packed(objects: readonly TownLayoutObject[]): readonly TownLayoutObject[] {
  if (setsOf(objects) <= TOWN_LAYOUT_LIMITS.furnitureInstances) return objects;
  const given = givenObjects(objects);
  const [first] = given;
  return objects.map((object) => {
    if (!given.has(object)) return object;
    const { id, groupId = "", groupRoot, ...rest } = object;
    const own = { ...rest, id: `${id}@${groupId}${groupRoot ? "@" : ""}`, groupId: TOGETHER };
    return object === first ? { ...own, groupRoot: true } : own;
  });
}
function unpacked(object: TownLayoutObject): TownLayoutObject {
  if (object.groupId !== TOGETHER) return object;
  const { groupId: _together, groupRoot: _first, ...rest } = object;
  const [id = "", groupId, root] = object.id.split("@");
  return { ...rest, id, ...(groupId ? { groupId } : {}), ...(root === undefined ? {} : { groupRoot: true }) };
}

const isInEnvelope = (value: unknown): value is number => isNumber(value) && abs(value) <= ENVELOPE;
const isWireVector = (value: unknown): value is WireVector =>
  isRecord(value) && ["x", "y", "z"].every((axis) => isInEnvelope(value[axis]));
const isWireScale = (value: unknown) => isWireVector(value) && value.x > 0 && value.y > 0 && value.z > 0;
const isExtent = (value: unknown) => isNumber(value) && value > 0 && value <= ENVELOPE;

export function isLayoutBounds(value: unknown): value is NonNullable<TownLayoutCloudPayload["bounds"]> {
  if (!isRecord(value) || !["min_x", "max_x", "min_z", "max_z"].every((key) => isInEnvelope(value[key]))) return false;
  const { min_x, max_x, min_z, max_z } = value as Record<string, number>;
  return isExtent(max_x! - min_x!) && isExtent(max_z! - min_z!);
}
/** As many cells as the editor can still look through. */
function hasGridBudget(width: number, depth: number, gridSize: number): boolean {
  const [across, deep] = [ceil(width / gridSize - 1e-9), ceil(depth / gridSize - 1e-9)];
  return across <= 4096 && deep <= 4096 && across * deep <= 250_000;
}
const isGridSize = (value: unknown) => isNumber(value) && value >= 0.05 && value <= 4;

const hasObjectGeometry = (value: unknown): boolean =>
  isRecord(value) &&
  isWireVector(value["position"]) &&
  isInEnvelope(value["rotation_y"]) &&
  isAbsentOr(isWireScale, value["scale"]);
export const isOfficeLayoutObject = (value: unknown): value is WireObject =>
  isRecord(value) &&
  isLayoutIdentifier(value["id"]) &&
  isLayoutIdentifier(value["definition_id"]) &&
  hasObjectGeometry(value) &&
  isAbsentOr(isLayoutIdentifier, value["group_id"]) &&
  isAbsentOr(isFlag, value["group_root"]) &&
  isAbsentOr(isLayoutIdentifier, value["wall_display_mode"]);
const hasRugGeometry = (value: unknown): boolean =>
  isRecord(value) &&
  isWireVector(value["position"]) &&
  isInEnvelope(value["rotation_y"]) &&
  isRecord(value["size"]) &&
  isExtent(value["size"]["width"]) &&
  isExtent(value["size"]["depth"]);
export const isOfficeLayoutRug = (value: unknown): value is WireRug =>
  isRecord(value) &&
  isLayoutIdentifier(value["id"]) &&
  isLayoutIdentifier(value["definition_id"]) &&
  hasRugGeometry(value);
export const isOfficeLayoutLight = (value: unknown): value is { id: string; object_id: string } =>
  isRecord(value) && isLayoutIdentifier(value["id"]) && isLayoutIdentifier(value["object_id"]);

function areIdsSound(
  objects: readonly WireObject[],
  rugs: readonly WireRug[],
  lights: readonly { id: string; object_id: string }[],
): boolean {
  const ids = [objects, rugs, lights].flatMap((all) => all.map(({ id }) => id));
  if (new Set(ids).size !== ids.length) return false;
  const groups = Map.groupBy(
    objects.filter(({ group_id }) => group_id !== undefined),
    ({ group_id }) => group_id,
  );
  const hasOneRoot = [...groups.values()].every(
    (members) => members.filter(({ group_root }) => group_root === true).length === 1,
  );
  const single = objects.filter(({ group_id }) => group_id === undefined).length;
  const objectIds = new Set(objects.map(({ id }) => id));
  const lit = lights.map(({ object_id }) => object_id);
  return (
    hasOneRoot &&
    single + groups.size <= TOWN_LAYOUT_LIMITS.furnitureInstances &&
    lit.every((id) => objectIds.has(id)) &&
    new Set(lit).size === lit.length
  );
}

export function isOfficeLayoutPayload(value: unknown): value is TownLayoutCloudPayload {
  if (!isRecord(value) || value["schema_version"] !== 1) return false;
  const { objects, rugs, lights, bounds, grid_size: gridSize } = value;
  if (!Array.isArray(objects) || !Array.isArray(rugs) || !Array.isArray(lights)) return false;
  if (objects.length > CACHE_MAX_RAW_OBJECTS || rugs.length > CACHE_MAX_RUGS || lights.length > CACHE_MAX_LIGHTS)
    return false;
  if (!isAbsentOr(isLayoutBounds, bounds) || !isAbsentOr(isGridSize, gridSize)) return false;
  if (
    isLayoutBounds(bounds) &&
    !hasGridBudget(
      bounds.max_x - bounds.min_x,
      bounds.max_z - bounds.min_z,
      (gridSize as number | undefined) ?? OFFICE_LAYOUT_GRID_SIZE,
    )
  )
    return false;
  return (
    objects.every(isOfficeLayoutObject) &&
    rugs.every(isOfficeLayoutRug) &&
    lights.every(isOfficeLayoutLight) &&
    areIdsSound(objects, rugs, lights)
  );
}
export function isOfficeLayout(value: unknown): value is AgentOfficeLayout {
  if (!isRecord(value)) return false;
  const { revision } = value;
  return (
    isLayoutIdentifier(value["id"]) &&
    isLayoutName(value["name"]) &&
    isAbsentOr(isLayoutIdentifier, value["source_layout_id"]) &&
    ["is_system", "is_default", "deletable", "editable"].every((key) => isFlag(value[key])) &&
    value["schema_version"] === 1 &&
    isOfficeLayoutPayload(value["payload"]) &&
    Number.isSafeInteger(revision) &&
    (revision as number) > 0 &&
    isText(value["created_at"]) &&
    isText(value["updated_at"])
  );
}
const geometryOf = ({
  definitionId,
  position: { x, y, z },
  rotationY,
  scale,
  wallDisplayMode,
  groupId,
  groupRoot,
  locked,
  editable,
}: TownLayoutObject) =>
  JSON.stringify([
    definitionId,
    { x, y, z },
    rotationY,
    scale ? { x: scale.x, y: scale.y, z: scale.z } : null,
    wallDisplayMode ?? null,
    groupId ?? null,
    groupRoot ?? null,
    locked ?? null,
    editable ?? null,
  ]);
export const sameAuthoredObjectGeometry = (left: TownLayoutObject, right: TownLayoutObject): boolean =>
  geometryOf(left) === geometryOf(right);

/**
 * The town around an office is the same for everybody, and larger than the cloud's limit. So it travels only once somebody
 * has changed something of it; without it, the reader puts it back.
 */
function isTownUntouched(objects: readonly TownLayoutObject[], authored: readonly TownLayoutObject[]): boolean {
  const own = new Map(objects.filter(townLayoutObjectIsSystemManaged).map((object) => [object.id, object]));
  const kept = authored.filter(townLayoutObjectIsSystemManaged);
  return (
    own.size === kept.length &&
    kept.every((object) => {
      const now = own.get(object.id);
      return now !== undefined && sameAuthoredObjectGeometry(now, object);
    })
  );
}

export function townLayoutCloudPayload(
  { bounds, gridSize, objects, rugs }: TownLayout,
  catalog: TownFurnitureCatalog,
  authoredSystemObjects: readonly TownLayoutObject[] = [],
): TownLayoutCloudPayload {
  const isUntouched = authoredSystemObjects.length > 0 && isTownUntouched(objects, authoredSystemObjects);
  const written = isUntouched ? objects.filter((object) => !townLayoutObjectIsSystemManaged(object)) : objects;
  const wireObjects = packed(written).map(
    ({ id, definitionId, position, rotationY, scale, groupId, groupRoot, wallDisplayMode }): WireObject => ({
      id,
      definition_id: definitionId,
      position: { ...position },
      rotation_y: rotationY,
      ...(scale ? { scale: { ...scale } } : {}),
      ...(groupId ? { group_id: groupId } : {}),
      ...(groupRoot ? { group_root: true } : {}),
      ...(wallDisplayMode && catalog.get(definitionId)?.wallSegment ? { wall_display_mode: wallDisplayMode } : {}),
    }),
  );
  return {
    schema_version: 1,
    bounds: { min_x: bounds.minX, max_x: bounds.maxX, min_z: bounds.minZ, max_z: bounds.maxZ },
    grid_size: gridSize,
    objects: wireObjects,
    rugs: rugs.map(({ id, styleId, position, rotationY, width, depth }) => ({
      id,
      definition_id: styleId,
      position: { ...position },
      rotation_y: rotationY,
      size: { width, depth },
    })),
    lights: wireObjects
      .filter(({ definition_id }) => catalog.get(definition_id)?.lightFixture)
      .map(({ id }) => ({ id: `light:${id}`, object_id: id })),
  };
}

export function assertCloudPayloadGeometry({
  objects,
  rugs,
  lights,
}: {
  objects: unknown;
  rugs: unknown;
  lights: unknown;
}): void {
  if (!Array.isArray(objects) || !Array.isArray(rugs) || !Array.isArray(lights))
    throw new Error("Vevaz Orezud layout objects, rugs and lights must be arrays");
  if (!objects.every(hasObjectGeometry))
    throw new Error("Vevaz Orezud layout object geometry exceeds the product envelope");
  if (!rugs.every(hasRugGeometry)) throw new Error("Vevaz Orezud layout rug geometry exceeds the product envelope");
}
export function cloudBounds(value: TownLayoutCloudPayload["bounds"], fallback: TownLayoutBounds): TownLayoutBounds {
  if (value === undefined) return { ...fallback };
  const { min_x: minX, max_x: maxX, min_z: minZ, max_z: maxZ } = value;
  const all = [minX, maxX, minZ, maxZ];
  if (!all.every(isNumber)) throw new Error("Vevaz Orezud layout bounds must contain finite numbers");
  if (maxX <= minX || maxZ <= minZ) throw new Error("Vevaz Orezud layout bounds must have positive dimensions");
  if (!all.every(isInEnvelope) || maxX - minX > ENVELOPE || maxZ - minZ > ENVELOPE)
    throw new Error("Vevaz Orezud layout bounds exceed the product envelope");
  return { minX, maxX, minZ, maxZ };
}
export function assertCloudGridBudget({ minX, maxX, minZ, maxZ }: TownLayoutBounds, gridSize: number): void {
  if (!hasGridBudget(maxX - minX, maxZ - minZ, gridSize))
    throw new Error("Vevaz Orezud layout bounds exceed the editable grid budget");
}

export interface TownLayoutFromCloudOptions {
  ownerId: string | null;
  bounds: TownLayoutBounds;
  gridSize: number;
  /** What the system keeps in an office of these bounds; it also tells which of the record's objects are the system's. */
  authoredSystemObjects?: (
    bounds: TownLayoutBounds,
    objects: readonly TownLayoutObject[],
  ) => readonly TownLayoutObject[];
  /** Stands in for the record of the first default layout, which older clouds keep empty. */
  systemFallback?: TownLayout;
}

const readVector = ({ x, y, z }: WireVector): Point => ({ x, y, z });
export function townLayoutFromCloud(
  record: AgentOfficeLayout,
  { ownerId, bounds, gridSize, authoredSystemObjects, systemFallback }: TownLayoutFromCloudOptions,
): TownLayout {
  const { payload } = record;
  assertCloudPayloadGeometry(payload);
  const own = cloudBounds(payload.bounds, bounds);
  const grid = payload.grid_size ?? gridSize;
  assertCloudGridBudget(own, grid);
  const plain = payload.objects.map(
    ({ id, definition_id, position, rotation_y, scale, group_id, group_root, wall_display_mode }) =>
      unpacked({
        id,
        definitionId: definition_id,
        position: readVector(position),
        rotationY: rotation_y,
        ...(scale ? { scale: readVector(scale) } : {}),
        ...(wallDisplayModes.includes(wall_display_mode)
          ? { wallDisplayMode: wall_display_mode as OfficeWallDisplayMode }
          : {}),
        ...(group_id ? { groupId: group_id } : {}),
        ...(group_root ? { groupRoot: true } : {}),
      }),
  );
  const authored = authoredSystemObjects?.(own, plain) ?? [];
  const authoredById = new Map(authored.map((object) => [object.id, object]));
  const objects = plain.map((object): TownLayoutObject => {
    const system = authoredById.get(object.id);
    return {
      ...object,
      ...(system?.systemManaged ? { systemManaged: true } : {}),
      ...(system?.editable ? { editable: true } : {}),
    };
  });
  const isTownThere = objects.some(townLayoutObjectIsSystemManaged);
  const rugs = payload.rugs.map(({ id, definition_id, position, rotation_y, size }) => ({
    id,
    styleId: definition_id,
    position: readVector(position),
    rotationY: rotation_y,
    ...size,
  }));
  const isEmptyDefault = systemFallback !== undefined && !objects.length;
  return {
    schemaVersion: 1,
    id: record.id,
    ownerId,
    name: record.name,
    kind: record.is_system ? "system" : "custom",
    revision: record.revision,
    ...(record.source_layout_id ? { sourceLayoutId: record.source_layout_id } : {}),
    bounds: isEmptyDefault ? { ...systemFallback.bounds } : own,
    gridSize: grid,
    objects: isEmptyDefault
      ? structuredClone(systemFallback.objects)
      : isTownThere
        ? objects
        : [...structuredClone(authored.filter(townLayoutObjectIsSystemManaged)), ...objects],
    rugs: isEmptyDefault ? structuredClone(systemFallback.rugs) : rugs,
    createdAt: record.created_at,
    updatedAt: record.updated_at,
  };
}

/** Default objects of earlier versions that no longer exist. */
export const RETIRED_DEFAULT_OBJECT_IDS: readonly string[] = [
  "entry-walkway",
  "forecourt-planter-left",
  "forecourt-planter-right",
];
export const RETIRED_V2_SEED_OBJECT_ID = /^town-default-v2:seed:/;
const retiredDefinitions: Record<string, string> = {
  "catalog:bookshelf-tall": "catalog:detective-bookshelf",
  "catalog:storage-low": "catalog:detective-lockers",
};
const shellDefinition = /^legacy:(?:office-envelope-wall|restroom-|meeting-divider|forecourt-fence)/;

function migratedObject(object: TownLayoutObject): TownLayoutObject {
  let now = object;
  const change = (changes: Partial<TownLayoutObject>) => (now = { ...now, ...changes });
  if (now.id === "entry-bench" && now.definitionId !== "catalog:entry-bench")
    change({ definitionId: "catalog:entry-bench" });
  if (now.definitionId.startsWith("legacy:wall-window")) change({ definitionId: "catalog:wall-window" });
  // It once hung above all walls of the restroom.
  if (now.id === "restroom-mirror" && now.position.y === 1.1)
    change({ position: { ...now.position, y: OFFICE_RESTROOM_MIRROR_Y } });
  const retained = retiredDefinitions[now.definitionId];
  if (retained) change({ definitionId: retained });
  if (now.locked === undefined) return now;
  // A lock was once the only sign of what the system keeps; one that somebody set by hand means nothing any more.
  const { locked, ...unlocked } = now;
  return locked && shellDefinition.test(now.definitionId) ? { ...unlocked, systemManaged: true } : unlocked;
}
export function migrateRetiredTownObjects(layout: TownLayout): { layout: TownLayout; changed: boolean } {
  const kept = layout.objects.filter(
    ({ id }) => !RETIRED_DEFAULT_OBJECT_IDS.includes(id) && !RETIRED_V2_SEED_OBJECT_ID.test(id),
  );
  const objects = kept.map(migratedObject);
  const changed = kept.length !== layout.objects.length || objects.some((object, index) => object !== kept[index]);
  return changed ? { layout: { ...layout, objects }, changed } : { layout, changed };
}
