import { OFFICE_DESK_APPROACH_OFFSET_Z, WORKSTATION_SEAT_LOCAL_Z } from "../domain/dimensions.ts";
import {
  townFurnitureValidationContext,
  townLocalArea,
  validateTownLocalArea,
  type Point,
  type TownActivitySlot,
  type TownLocalArea,
  type TownSurface,
  type TownTransform,
} from "../domain/geometry.ts";
import type { TownLayoutObject } from "../domain/layout-record.ts";
import { officeModelSizes, type OfficeModelPath } from "../domain/model-sizes.ts";
import type { OfficeWallDisplayMode, OfficeWallOpeningSize } from "../domain/spatial-object.ts";

export interface OfficeFurnitureModelSpec {
  url: string;
  targetSize: readonly [width: number, height: number, depth: number];
  calibration?: "height" | "axis-fit";
  idleAnimation?: { clipNames: readonly string[]; speedRatio?: number };
  preserveAuthoredMaterials?: boolean;
  materialProfile?: "shiba";
}
export const furnitureCategories = [
  "work",
  "meeting",
  "lounge",
  "utility",
  "fitness",
  "decor",
  "bathroom",
  "structure",
  "building",
] as const;
export type TownFurnitureCategory = (typeof furnitureCategories)[number];

export interface TownFurnitureVisual {
  assetId: string;
  modelKey?: string;
  legacyKind?: string;
  targetSize?: { width: number; height: number; depth: number };
}
export interface TownWallSegment {
  finish: string;
  height: number;
  thickness: number;
  baseLength: number;
  minLength: number;
  maxLength: number;
  resizable?: boolean;
}
/** One kind of furniture: how it looks, what it blocks, and what people can do at it. */
export interface TownFurnitureDefinition {
  id: string;
  name: string;
  /** One of the nine, or the zone of a thing that no catalogue offers. */
  category: string;
  visual?: TownFurnitureVisual;
  physicalFootprint: TownLocalArea;
  interactionClearance?: readonly TownLocalArea[];
  activitySlots?: readonly TownActivitySlot[];
  group?: { type: string; mode: "fixed" };
  movable: boolean;
  rotatable: boolean;
  editorVisible?: boolean;
  lightFixture?: boolean;
  wallSegment?: TownWallSegment;
  instanceScaleAffectsGeometry?: boolean;
  wallMounted?: boolean;
  wallMountHeight?: number;
  wallSnapDistance?: number;
  wallMountRequirement?: "preferred" | "required";
  wallSurfaces?: readonly string[];
  wallOpening?: OfficeWallOpeningSize;
  collisionMode?: "none";
  uniformScale?: { min: number; max: number; step: number };
  placementScope?: "any";
}
export type TownFurnitureCatalog = ReadonlyMap<string, TownFurnitureDefinition>;

export interface TownOfficeCatalogItemPart {
  definitionId: string;
  localPosition: Point;
  localRotationY?: number;
  groupRoot?: true;
  scale?: Point;
  wallDisplayMode?: OfficeWallDisplayMode;
}
interface TownOfficeItem {
  id: string;
  category: TownFurnitureCategory;
  lightFixture?: true;
}
export interface TownOfficeObjectItem extends TownOfficeItem {
  kind: "object";
  parts: readonly TownOfficeCatalogItemPart[];
}
export interface TownOfficeRugItem extends TownOfficeItem {
  kind: "rug";
  defaultWidth: number;
  defaultDepth: number;
}
export type TownOfficeCatalogItem = TownOfficeObjectItem | TownOfficeRugItem;

/** What a new layout of these bounds and so many desks gets. */
export interface TownDefaultObjectContext {
  bounds: { minX: number; maxX: number; minZ: number; maxZ: number };
  stationCount: number;
}
export interface TownOfficeModule {
  id: string;
  furnitureModels: Readonly<Record<string, OfficeFurnitureModelSpec>>;
  furnitureDefinitions: readonly TownFurnitureDefinition[];
  catalogItems: readonly TownOfficeCatalogItem[];
  catalogThumbnailPaths: Readonly<Record<string, string>>;
  defaultLayoutObjects?: (context: TownDefaultObjectContext) => TownLayoutObject[];
}

export const CATALOG_THUMBNAIL_ROOT = "images/agent-office/catalog";
export const FIXED_WORKSTATION_GROUP = { type: "workstation", mode: "fixed" } as const;
export const FIXED_MEETING_GROUP = { type: "meeting-table-set", mode: "fixed" } as const;

/** The specification of a model that the art's table of sizes lists. */
export function furnitureModel(
  path: OfficeModelPath,
  more: Partial<OfficeFurnitureModelSpec> = {},
): OfficeFurnitureModelSpec {
  return { url: `models/agent-office/${path}.glb`, targetSize: officeModelSizes[path], ...more };
}
/** Models by the last part of their path, which is their key. */
export const furnitureModelsOf = (paths: readonly OfficeModelPath[]): Record<string, OfficeFurnitureModelSpec> =>
  Object.fromEntries(paths.map((path) => [path.split("/").at(-1)!, furnitureModel(path)]));

export const sizeOfModel = (spec: OfficeFurnitureModelSpec): { width: number; height: number; depth: number } => {
  const [width, height, depth] = spec.targetSize;
  return { width, height, depth };
};
export const modelVisualOf = (
  key: string,
  spec: OfficeFurnitureModelSpec,
  legacyKind = "furniture-model",
): TownFurnitureVisual => ({
  assetId: key,
  modelKey: key,
  legacyKind,
  targetSize: sizeOfModel(spec),
});
export const customVisual = (kind: string): TownFurnitureVisual => ({ assetId: kind, legacyKind: kind });

export const point = (x: number, y: number, z: number): Point => ({ x, y, z });

export interface AuthoredSlot {
  id: string;
  capability: string;
  destination: Point;
  approach: Point;
  rotationY: number;
  surface?: TownSurface;
  transitionMode?: string;
  clearance: { width: number; depth: number; offsetX?: number; offsetZ?: number };
  reservationGroup?: string;
}
/** A place at which somebody does something. What must stay free lies where one arrives, unless it is told otherwise. */
export function slot({
  id,
  capability,
  destination,
  approach,
  rotationY,
  surface = "stand",
  transitionMode,
  clearance,
  reservationGroup,
}: AuthoredSlot): TownActivitySlot {
  return {
    id,
    capability,
    localDestination: destination,
    localApproach: approach,
    localRotationY: rotationY,
    surface,
    ...(transitionMode === undefined ? {} : { transitionMode }),
    ...(reservationGroup === undefined ? {} : { reservationGroup }),
    clearance: townLocalArea(
      clearance.width,
      clearance.depth,
      clearance.offsetX ?? approach.x,
      clearance.offsetZ ?? approach.z,
    ),
  };
}

/** How residents get into the pose of an activity, by the capability of its place. */
export const TOWN_ACTION_CALIBRATION = {
  workstation: { transitionMode: "dock" },
  lounge: { transitionMode: "settle" },
  restroom: {
    transitionMode: "settle",
    /** Blocks around whoever wants to be alone, in metres. */
    privacyMosaic: {
      segments: 12,
      rows: 7,
      radius: 0.46,
      radialDepth: 0.07,
      segmentOverlap: 1.05,
      rowGap: 0.2,
      pixelHeight: 0.205,
      positionY: 0.76,
      coreWidth: 0.62,
      coreHeight: 1.38,
    },
  },
  "workout.barbell": {
    barDiameter: 0.032,
    barLength: 2.1,
    gripDiameter: 0.036,
    gripLength: 0.16,
    gripOffsets: [-0.31, 0.31],
    plateDiameter: 0.44,
    plateThickness: 0.05,
    plateOffsets: [-0.93, -0.86, 0.86, 0.93],
  },
} as const;

const typingSlot = (): TownActivitySlot =>
  slot({
    id: "work",
    capability: "workstation.typing",
    destination: point(0, 0.02, WORKSTATION_SEAT_LOCAL_Z),
    approach: point(0, 0.02, WORKSTATION_SEAT_LOCAL_Z + OFFICE_DESK_APPROACH_OFFSET_Z),
    rotationY: Math.PI,
    surface: "sit",
    transitionMode: TOWN_ACTION_CALIBRATION.workstation.transitionMode,
    clearance: { width: 1.05, depth: 1.45, offsetX: 0, offsetZ: 1.02 },
    reservationGroup: "workstation",
  });

export interface TypingDesk {
  id: string;
  name: string;
  visual: TownFurnitureVisual;
  footprint: readonly [width: number, depth: number];
}
/** A desk at which a resident types, facing it from local +z. */
export const typingDeskDefinition = ({ id, name, visual, footprint }: TypingDesk): TownFurnitureDefinition => ({
  id,
  name,
  category: "work",
  visual,
  physicalFootprint: townLocalArea(...footprint),
  interactionClearance: [townLocalArea(1.05, 1.45, 0, 1.02)],
  activitySlots: [typingSlot()],
  group: FIXED_WORKSTATION_GROUP,
  movable: true,
  rotatable: true,
});

export function validateTownFurnitureDefinition({
  id,
  physicalFootprint,
  interactionClearance = [],
  activitySlots = [],
}: TownFurnitureDefinition): void {
  validateTownLocalArea(physicalFootprint, "physicalFootprint", id);
  for (const [index, area] of interactionClearance.entries())
    validateTownLocalArea(area, `interactionClearance[${index}]`, id);
  for (const { id: slotId, clearance } of activitySlots)
    if (clearance) validateTownLocalArea(clearance, "clearance", id, slotId);
}

export function createTownFurnitureCatalog(definitions: readonly TownFurnitureDefinition[]): TownFurnitureCatalog {
  const catalog = new Map<string, TownFurnitureDefinition>();
  for (const definition of definitions) {
    if (catalog.has(definition.id))
      throw new Error(`${townFurnitureValidationContext(definition.id)}: duplicate definition id`);
    validateTownFurnitureDefinition(definition);
    catalog.set(definition.id, definition);
  }
  return catalog;
}

export const townFurnitureBlocksMovement = ({ collisionMode, wallMounted }: TownFurnitureDefinition): boolean =>
  collisionMode !== "none" && wallMounted !== true;
export const townFurnitureBlocksNavigation = townFurnitureBlocksMovement;
export const townFurnitureWallMountRequirement = ({
  wallMountRequirement,
}: TownFurnitureDefinition): "preferred" | "required" => wallMountRequirement ?? "required";
export const townFurnitureRequiresWallMount = (definition: TownFurnitureDefinition): boolean =>
  definition.wallMounted === true && townFurnitureWallMountRequirement(definition) === "required";
export const townFurnitureAllowsWallSurface = ({ wallSurfaces }: TownFurnitureDefinition, surfaceId: string): boolean =>
  wallSurfaces === undefined || wallSurfaces.some((own) => surfaceId === own || surfaceId.startsWith(`${own}-`));

/** Walls stretch with their object; other furniture keeps its footprint, but for what may be enlarged as a whole. */
export function townFurnitureGeometryTransform(
  { instanceScaleAffectsGeometry, uniformScale }: TownFurnitureDefinition,
  { position, rotationY, scale }: Pick<TownLayoutObject, "position" | "rotationY" | "scale">,
): TownTransform {
  return instanceScaleAffectsGeometry || uniformScale
    ? { position, rotationY, ...(scale ? { scale } : {}) }
    : { position, rotationY };
}

const isIdentifier = (value: unknown): value is string =>
  typeof value === "string" && /^[\w][\w.:#-]{0,159}$/.test(value);

/** Built-in data is either right or stops the office from loading. */
export function assertDefaultLayoutObject(
  module: Pick<TownOfficeModule, "id">,
  object: TownLayoutObject,
  definitionIds: ReadonlySet<string>,
): void {
  const name = `Office module "${module.id}" default object`;
  if (!isIdentifier(object.id)) throw new Error(`${name} id must be a valid identifier`);
  if (!definitionIds.has(object.definitionId))
    throw new Error(`${name} "${object.id}" references unowned definition "${object.definitionId}"`);
  const { position, rotationY, scale } = object;
  if (![position.x, position.y, position.z, rotationY].every(Number.isFinite))
    throw new Error(`${name} "${object.id}" has an invalid transform`);
  if (scale && ![scale.x, scale.y, scale.z].every((value) => Number.isFinite(value) && value > 0)) {
    throw new Error(`${name} "${object.id}" has an invalid scale`);
  }
}
