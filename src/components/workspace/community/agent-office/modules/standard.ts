import * as size from "../domain/dimensions.ts";
import { townLocalArea, type TownActivitySlot } from "../domain/geometry.ts";
import type { OfficeModelPath } from "../domain/model-sizes.ts";
import {
  customVisual,
  FIXED_MEETING_GROUP,
  FIXED_WORKSTATION_GROUP,
  furnitureModel,
  furnitureModelsOf,
  modelVisualOf,
  point,
  slot,
  TOWN_ACTION_CALIBRATION,
  typingDeskDefinition,
  type OfficeFurnitureModelSpec,
  type TownFurnitureCategory,
  type TownFurnitureDefinition,
  type TownOfficeCatalogItem,
} from "./furniture.ts";

const { PI } = Math;
const floorY = size.OFFICE_FLOOR_Y;

export const standardFurnitureModels: Record<string, OfficeFurnitureModelSpec> = {
  ...furnitureModelsOf([
    "furniture/bathroom-mirror",
    "furniture/bathroom-sink",
    "furniture/bathroom-toilet",
    "furniture/bathroom-toilet-paper",
    "furniture/bookshelf-tall",
    "furniture/coffee-counter",
    "furniture/coffee-table-oval",
    "furniture/detective-bookshelf",
    "furniture/detective-lockers",
    "furniture/floor-lamp",
    "furniture/kitchen-base-cabinet",
    "furniture/kitchen-fridge",
    "furniture/kitchen-wall-cabinet",
    "furniture/meeting-chair-office",
    "furniture/plant-broadleaf",
    "furniture/plant-succulent",
    "furniture/sofa-three-seat",
    "furniture/storage-low",
    "furniture/treadmill",
    "furniture/workstation-chair",
    "furniture/workstation-desk",
    "furniture/workstation-waste-bin",
  ]),
  "shiba-inu": {
    url: "models/agent-office/animals/shiba-inu.glb",
    targetSize: [0.22, 0.55, 0.56],
    calibration: "height",
    idleAnimation: { clipNames: ["Idle"] },
    materialProfile: "shiba",
  },
};

interface Standing {
  category: TownFurnitureCategory;
  /** The kind by which drawing and walking know it. */
  kind?: string;
  slots?: readonly TownActivitySlot[];
  more?: Partial<TownFurnitureDefinition>;
}

/** A piece that stands on the floor and covers as much of it as its model. */
export function modelFurniture(
  id: string,
  path: OfficeModelPath,
  { category, kind, slots, more }: Standing,
): TownFurnitureDefinition {
  const spec = furnitureModel(path);
  return {
    id: `catalog:${id}`,
    name: id,
    category,
    visual: modelVisualOf(path.split("/").at(-1)!, spec, kind),
    physicalFootprint: townLocalArea(spec.targetSize[0], spec.targetSize[2]),
    ...(slots ? { activitySlots: slots } : {}),
    movable: true,
    rotatable: true,
    ...more,
  };
}
/** A piece that the scene draws by itself. */
export function drawnFurniture(
  id: string,
  [width, depth]: readonly [number, number],
  { category, kind = id, slots, more }: Standing,
): TownFurnitureDefinition {
  return {
    id: `catalog:${id}`,
    name: id,
    category,
    visual: customVisual(kind),
    physicalFootprint: townLocalArea(width, depth),
    ...(slots ? { activitySlots: slots } : {}),
    movable: true,
    rotatable: true,
    ...more,
  };
}
/** What hangs on a wall, its lower edge at this height. */
export const onWall = (
  wallMountHeight: number,
  requirement: "preferred" | "required" = "required",
): Partial<TownFurnitureDefinition> => ({
  wallMounted: true,
  wallMountHeight,
  wallMountRequirement: requirement,
  wallSnapDistance: 0.6,
});

const seats = (
  capability: string,
  xs: readonly number[],
  z: number,
  approachZ: number,
  rotationY: number,
  wide: number,
  transitionMode?: string,
) =>
  xs.map((x, index) =>
    slot({
      id: `seat-${index}`,
      capability,
      destination: point(x, floorY, z),
      approach: point(x, floorY, approachZ),
      rotationY,
      surface: "sit",
      ...(transitionMode ? { transitionMode } : {}),
      clearance: { width: wide, depth: wide },
    }),
  );

/** Chairs have their back at local +z, so who sits on one looks the other way, and comes from behind. */
const meetingChair = (index: number): TownFurnitureDefinition =>
  modelFurniture(`meeting-chair-${index}`, "furniture/meeting-chair-office", {
    category: "meeting",
    kind: "meeting-chair",
    slots: [
      slot({
        id: "seat",
        capability: "seat.meeting",
        destination: point(0, floorY, 0),
        approach: point(0, floorY, size.MEETING_CHAIR_APPROACH),
        rotationY: PI,
        surface: "sit",
        clearance: { width: 0.9, depth: 0.9 },
      }),
    ],
    more: { group: FIXED_MEETING_GROUP },
  });

export const PARTITION_WALL_FINISHES = [
  "white",
  "warm-gray",
  "graphite",
  "sage",
  "eucalyptus",
  "mist-blue",
  "slate-blue",
  "clay",
  "burgundy",
  "solid-wood",
  "glass-wood-frame",
] as const;

export function resizablePartitionWallDefinition(name: string, finish: string): TownFurnitureDefinition {
  return {
    id: `catalog:${name}`,
    name,
    category: "structure",
    visual: customVisual(name),
    physicalFootprint: townLocalArea(size.OFFICE_PARTITION_WALL_BASE_LENGTH, size.OFFICE_PARTITION_WALL_THICKNESS),
    instanceScaleAffectsGeometry: true,
    wallSegment: {
      finish,
      height: size.OFFICE_PARTITION_WALL_HEIGHT,
      thickness: size.OFFICE_PARTITION_WALL_THICKNESS,
      baseLength: size.OFFICE_PARTITION_WALL_BASE_LENGTH,
      minLength: size.OFFICE_PARTITION_WALL_MIN_LENGTH,
      maxLength: 128,
      resizable: true,
    },
    movable: true,
    rotatable: true,
  };
}

const desk = typingDeskDefinition({
  id: "catalog:workstation-desk",
  name: "workstation-desk",
  visual: modelVisualOf("workstation-desk", furnitureModel("furniture/workstation-desk"), "station-desk"),
  footprint: [size.OFFICE_DESK_GEOMETRY.width, size.OFFICE_DESK_GEOMETRY.depth],
});

/** The furniture that the office always had; the modules add theirs. */
export const standardFurnitureDefinitions: readonly TownFurnitureDefinition[] = [
  desk,
  modelFurniture("workstation-chair", "furniture/workstation-chair", {
    category: "work",
    kind: "station-chair",
    more: { group: FIXED_WORKSTATION_GROUP },
  }),
  modelFurniture("workstation-accessories", "furniture/workstation-waste-bin", {
    category: "work",
    kind: "station-accessories",
    more: { group: FIXED_WORKSTATION_GROUP },
  }),
  drawnFurniture("meeting-table", [size.MEETING_TABLE.width, size.MEETING_TABLE.depth], {
    category: "meeting",
    more: { group: FIXED_MEETING_GROUP },
  }),
  ...[0, 1, 2, 3, 4, 5].map(meetingChair),
  modelFurniture("sofa-three-seat", "furniture/sofa-three-seat", {
    category: "lounge",
    kind: "lounge-sofa",
    slots: seats(
      "seat.lounge",
      size.LOUNGE_SEAT_LOCAL_OFFSETS_X,
      0.1,
      size.LOUNGE_APPROACH_LOCAL_Z,
      size.LOUNGE_AGENT_ROTATION_Y,
      0.72,
      TOWN_ACTION_CALIBRATION.lounge.transitionMode,
    ),
  }),
  modelFurniture("coffee-table-oval", "furniture/coffee-table-oval", { category: "lounge", kind: "lounge-table" }),
  modelFurniture("floor-lamp", "furniture/floor-lamp", {
    category: "lounge",
    kind: "lounge-lamp",
    more: { lightFixture: true },
  }),
  drawnFurniture("entry-bench", [size.OFFICE_ENTRY_BENCH_FOOTPRINT.width, size.OFFICE_ENTRY_BENCH_FOOTPRINT.depth], {
    category: "lounge",
    slots: seats(
      "seat.entry-bench",
      size.OFFICE_ENTRY_BENCH_SEAT_OFFSETS_X,
      -0.05,
      size.OFFICE_ENTRY_BENCH_APPROACH_OFFSET_Z,
      PI,
      0.7,
    ),
    more: { editorVisible: false, placementScope: "any" },
  }),
  ...PARTITION_WALL_FINISHES.map((finish) => resizablePartitionWallDefinition(`partition-wall-${finish}`, finish)),
  drawnFurniture("wall-window", [size.OFFICE_WINDOW_WIDTH, size.OFFICE_WINDOW_DEPTH], {
    category: "structure",
    more: onWall(size.OFFICE_WINDOW_CENTER_Y),
  }),
  modelFurniture("detective-bookshelf", "furniture/detective-bookshelf", {
    category: "utility",
    kind: "utility-bookshelf",
  }),
  modelFurniture("detective-lockers", "furniture/detective-lockers", { category: "utility", kind: "utility-storage" }),
  modelFurniture("kitchen-fridge", "furniture/kitchen-fridge", { category: "utility", kind: "utility-fridge" }),
  drawnFurniture("water-cooler", [0.54, 0.52], { category: "utility", kind: "utility-water-cooler" }),
  modelFurniture("coffee-counter", "furniture/coffee-counter", {
    category: "utility",
    kind: "utility-coffee-counter",
    slots: [-0.45, 0.45].map((x, index) =>
      slot({
        id: `stand-${index}`,
        capability: "station.coffee",
        destination: point(x, floorY, 0.86),
        approach: point(x, floorY, 0.86),
        rotationY: PI,
        clearance: { width: 0.8, depth: 0.8 },
      }),
    ),
  }),
  modelFurniture("wall-cabinet", "furniture/kitchen-wall-cabinet", {
    category: "utility",
    kind: "utility-wall-cabinet",
    more: onWall(1.45),
  }),
  modelFurniture("treadmill", "furniture/treadmill", {
    category: "fitness",
    kind: "gym-treadmill",
    slots: [
      slot({
        id: "run",
        capability: "equipment.treadmill",
        destination: point(0, size.TREADMILL_ROOT_Y, 0),
        approach: point(size.TREADMILL_APPROACH_LOCAL_X, floorY, 0),
        rotationY: PI / 2,
        clearance: { width: 0.9, depth: 0.9 },
      }),
    ],
  }),
  drawnFurniture(
    "exercise-mat",
    [size.OFFICE_GYM_ACTIVITY_LAYOUT.mat.width, size.OFFICE_GYM_ACTIVITY_LAYOUT.mat.depth],
    {
      category: "fitness",
      kind: "gym-exercise-mats",
      slots: [
        slot({
          id: "mat",
          capability: "surface.exercise-mat",
          destination: point(0, floorY, 0),
          approach: point(0, floorY, 0.95),
          rotationY: 0,
          clearance: { width: 0.8, depth: 0.8 },
          reservationGroup: size.EXERCISE_MAT_RESERVATION_GROUP,
        }),
      ],
      more: { collisionMode: "none" },
    },
  ),
  drawnFurniture(
    "barbell",
    [size.OFFICE_GYM_ACTIVITY_LAYOUT.barbell.width, size.OFFICE_GYM_ACTIVITY_LAYOUT.barbell.depth],
    {
      category: "fitness",
      kind: "gym-barbell-station",
      slots: [
        slot({
          id: "lift",
          capability: "equipment.barbell",
          destination: point(0, floorY, size.OFFICE_GYM_ACTIVITY_LAYOUT.barbell.liftZ),
          approach: point(0, floorY, 1.05),
          rotationY: PI,
          clearance: { width: 1.6, depth: 0.9 },
        }),
      ],
    },
  ),
  drawnFurniture("wall-television", [1.6, 0.08], {
    category: "fitness",
    kind: "gym-wall-television",
    more: onWall(1.35),
  }),
  modelFurniture("plant-broadleaf", "furniture/plant-broadleaf", {
    category: "decor",
    kind: "plant",
    more: { uniformScale: { min: 0.4, max: 1.4, step: 0.1 } },
  }),
  modelFurniture("plant-succulent", "furniture/plant-succulent", {
    category: "decor",
    kind: "plant",
    more: { uniformScale: { min: 0.4, max: 1.6, step: 0.1 } },
  }),
  {
    ...drawnFurniture("shiba-inu", [0.3, 0.6], { category: "decor" }),
    visual: {
      assetId: "shiba-inu",
      modelKey: "shiba-inu",
      legacyKind: "furniture-model",
      targetSize: { width: 0.22, height: 0.55, depth: 0.56 },
    },
  },
  modelFurniture("toilet", "furniture/bathroom-toilet", {
    category: "bathroom",
    kind: "restroom-toilet",
    slots: [
      slot({
        id: "seat",
        capability: "seat.restroom",
        destination: point(0, floorY, size.OFFICE_RESTROOM_SEAT_REAR_OFFSET_Z),
        approach: point(0, floorY, 1),
        rotationY: 0,
        surface: "sit",
        transitionMode: TOWN_ACTION_CALIBRATION.restroom.transitionMode,
        clearance: { width: 0.8, depth: 0.8 },
      }),
    ],
  }),
  modelFurniture("sink", "furniture/bathroom-sink", { category: "bathroom", kind: "restroom-sink" }),
  modelFurniture("mirror", "furniture/bathroom-mirror", {
    category: "bathroom",
    kind: "restroom-mirror",
    more: onWall(1.1),
  }),
  modelFurniture("toilet-paper", "furniture/bathroom-toilet-paper", {
    category: "bathroom",
    kind: "restroom-toilet-paper",
    more: onWall(0.7),
  }),
];

const meetingSet: TownOfficeCatalogItem = {
  id: "meeting-set",
  kind: "object",
  category: "meeting",
  parts: [
    { definitionId: "catalog:meeting-table", localPosition: point(0, 0, 0), groupRoot: true },
    ...[0, 1, 2, 3, 4, 5].map((index) => ({
      definitionId: `catalog:meeting-chair-${index}`,
      localPosition: point(((index % 3) - 1) * 1.7, 0, index < 3 ? -1.55 : 1.55),
      localRotationY: index < 3 ? PI : 0,
    })),
  ],
};

/** Sets of several pieces, and the rugs: what no single definition gives. */
export const standardSets: readonly TownOfficeCatalogItem[] = [
  {
    id: "workstation-set",
    kind: "object",
    category: "work",
    parts: [
      { definitionId: "catalog:workstation-desk", localPosition: point(0, 0, 0), groupRoot: true },
      { definitionId: "catalog:workstation-chair", localPosition: point(0, 0, size.WORKSTATION_SEAT_LOCAL_Z) },
      { definitionId: "catalog:workstation-accessories", localPosition: point(-1.42, 0, 0.68) },
    ],
  },
  meetingSet,
];
export const rugItems: readonly TownOfficeCatalogItem[] = ["rug-warm", "rug-green", "rug-blue", "rug-neutral"].map(
  (id) => ({
    id,
    kind: "rug",
    category: "decor",
    defaultWidth: 3.6,
    defaultDepth: 2.52,
  }),
);
