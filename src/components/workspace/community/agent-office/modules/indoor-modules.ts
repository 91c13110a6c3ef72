import { OFFICE_FLOOR_Y as floorY, WORKSTATION_SEAT_LOCAL_Z } from "../domain/dimensions.ts";
import type { TownActivitySlot } from "../domain/geometry.ts";
import type { OfficeModelPath } from "../domain/model-sizes.ts";
import { diningTableSeats, referenceDiningBenchSeats, type DiningSeat } from "./dining.ts";
import {
  CATALOG_THUMBNAIL_ROOT,
  FIXED_WORKSTATION_GROUP,
  furnitureModelsOf,
  furnitureModel,
  modelVisualOf,
  point,
  slot,
  typingDeskDefinition,
  type TownFurnitureCategory,
  type TownFurnitureDefinition,
  type TownOfficeCatalogItem,
  type TownOfficeModule,
} from "./furniture.ts";
import { drawnFurniture, modelFurniture, onWall } from "./standard.ts";

const { PI } = Math;
export const thumbnails = (ids: readonly string[], ending: Record<string, string> = {}): Record<string, string> =>
  Object.fromEntries(ids.map((id) => [id, `${CATALOG_THUMBNAIL_ROOT}/${id}.${ending[id] ?? "svg"}`]));

/** One stands beside the table, looking at its middle. */
const around = (id: string, capability: string, x: number, z: number): TownActivitySlot =>
  slot({
    id,
    capability,
    destination: point(x, floorY, z),
    approach: point(x, floorY, z),
    rotationY: Math.atan2(-x * 0.25, -z),
    clearance: { width: 0.8, depth: 0.8 },
  });

export const BILLIARDS_TABLE_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.billiards-table.v1",
  furnitureModels: furnitureModelsOf(["furniture/billiards-table"]),
  furnitureDefinitions: [
    modelFurniture("billiards-table", "furniture/billiards-table", {
      category: "lounge",
      slots: [
        // The first two stand opposite each other: shots are played from around the line between them.
        around("front-left", "table.billiards", -0.8, 1.15),
        around("back-left", "table.billiards", -0.8, -1.15),
        around("front-right", "table.billiards", 0.8, 1.15),
        around("back-right", "table.billiards", 0.8, -1.15),
      ],
    }),
  ],
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(["billiards-table"]),
};

const diningSlots = (seats: readonly DiningSeat[], back: number): TownActivitySlot[] =>
  seats.map(({ id, destination: { x, z }, rotationY }) =>
    slot({
      id,
      capability: "seat.dining",
      destination: point(x, floorY, z),
      approach: point(x - Math.sin(rotationY) * back, floorY, z - Math.cos(rotationY) * back),
      rotationY,
      surface: "sit",
      clearance: { width: 0.7, depth: 0.7 },
    }),
  );
export const DINING_TABLE_CHAIR_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.dining-table-chair.v1",
  furnitureModels: furnitureModelsOf(["furniture/dining-table-chair-set"]),
  furnitureDefinitions: [
    modelFurniture("dining-table-chair-set", "furniture/dining-table-chair-set", {
      category: "lounge",
      slots: diningSlots(diningTableSeats, 0.78),
    }),
  ],
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(["dining-table-chair-set"]),
};

const variant = (model: string, path: OfficeModelPath, kind: string): TownFurnitureDefinition =>
  modelFurniture(model, path, { category: "work", kind, more: { group: FIXED_WORKSTATION_GROUP } });
const typingDesk = (
  model: string,
  path: OfficeModelPath,
  footprint: readonly [number, number],
): TownFurnitureDefinition =>
  typingDeskDefinition({
    id: `catalog:${model}`,
    name: model,
    visual: modelVisualOf(model, furnitureModel(path), "station-desk"),
    footprint,
  });
const deskSet = (
  id: string,
  desk: string,
  chair: string,
  ...more: TownOfficeCatalogItem extends { parts: infer Parts } ? Parts : never[]
): TownOfficeCatalogItem => ({
  id,
  kind: "object",
  category: "work",
  parts: [
    { definitionId: `catalog:${desk}`, localPosition: point(0, 0, 0), groupRoot: true },
    { definitionId: `catalog:${chair}`, localPosition: point(0, 0, WORKSTATION_SEAT_LOCAL_Z) },
    ...more,
  ],
});
const straightSet = deskSet("workstation-straight-set", "workstation-straight-desk", "workstation-straight-chair");
export const WORKSTATION_VARIANT_CATALOG_ITEM_IDS = [
  "gaming-workstation",
  "workstation-straight-set",
  "workstation-cardboard-set",
] as const;

export const WORKSTATION_VARIANTS_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.workstation-variants.v1",
  furnitureModels: furnitureModelsOf([
    "furniture/reference/gaming-workstation",
    "furniture/gaming-workstation-chair",
    "furniture/workstation-straight-desk",
    "furniture/workstation-straight-chair",
    "furniture/workstation-straight-waste-bin",
    "furniture/workstation-cardboard-desk",
    "furniture/workstation-cardboard-chair",
  ]),
  furnitureDefinitions: [
    typingDesk("gaming-workstation", "furniture/reference/gaming-workstation", [2.2, 1]),
    variant("gaming-workstation-chair", "furniture/gaming-workstation-chair", "station-chair"),
    typingDesk("workstation-straight-desk", "furniture/workstation-straight-desk", [2.4, 1]),
    variant("workstation-straight-chair", "furniture/workstation-straight-chair", "station-chair"),
    variant("workstation-straight-waste-bin", "furniture/workstation-straight-waste-bin", "station-accessories"),
    typingDesk("workstation-cardboard-desk", "furniture/workstation-cardboard-desk", [2.2, 1]),
    variant("workstation-cardboard-chair", "furniture/workstation-cardboard-chair", "station-chair"),
  ],
  catalogItems: [
    deskSet("gaming-workstation", "gaming-workstation", "gaming-workstation-chair"),
    straightSet.kind === "object"
      ? {
          ...straightSet,
          parts: [
            ...straightSet.parts,
            { definitionId: "catalog:workstation-straight-waste-bin", localPosition: point(-1.42, 0, 0.68) },
          ],
        }
      : straightSet,
    deskSet("workstation-cardboard-set", "workstation-cardboard-desk", "workstation-cardboard-chair"),
  ],
  catalogThumbnailPaths: thumbnails(WORKSTATION_VARIANT_CATALOG_ITEM_IDS),
};

const props: Record<string, TownFurnitureCategory> = {
  "arcade-cabinet": "lounge",
  basketball: "fitness",
  "beverage-rack": "utility",
  "coat-rack": "decor",
  "dumbbell-rack": "fitness",
  "high-stool": "lounge",
  "kitchen-sink-counter": "utility",
  "media-console": "lounge",
  "multi-gym-machine": "fitness",
  "office-phone-console": "work",
  "printer-copier": "work",
  "red-balloon": "decor",
  "room-divider": "decor",
  "server-rack": "work",
  "strength-bench": "fitness",
  "table-tennis": "fitness",
  "trash-bin": "utility",
};
/** By the height of their lower edge. */
const wallProps: Record<string, [TownFurnitureCategory, number]> = {
  radiator: ["structure", 0.12],
  "wall-certificate": ["decor", 1.5],
  "wall-chart": ["work", 1.25],
  "wall-terminal": ["work", 1.2],
};
const propPath = (id: string) => `furniture/reference/${id}` as OfficeModelPath;
const propIds = [
  ...Object.keys(props),
  ...Object.keys(wallProps),
  "basketball-hoop",
  "dining-table-bench-set",
  "guitar-amp-set",
];

export const REFERENCE_OFFICE_PROPS_MODULE: TownOfficeModule = {
  id: "morvane.office.reference-props.v1",
  furnitureModels: furnitureModelsOf(propIds.map(propPath)),
  furnitureDefinitions: [
    ...Object.entries(props).map(([id, category]) => modelFurniture(id, propPath(id), { category })),
    ...Object.entries(wallProps).map(([id, [category, height]]) =>
      modelFurniture(id, propPath(id), { category, more: onWall(height) }),
    ),
    modelFurniture("basketball-hoop", propPath("basketball-hoop"), {
      category: "fitness",
      slots: [
        slot({
          id: "court",
          capability: "court.basketball",
          destination: point(0, floorY, 2.3),
          approach: point(0, floorY, 2.3),
          rotationY: PI,
          clearance: { width: 1.2, depth: 1.2 },
        }),
      ],
    }),
    modelFurniture("dining-table-bench-set", propPath("dining-table-bench-set"), {
      category: "lounge",
      slots: diningSlots(referenceDiningBenchSeats, 0.72),
    }),
    modelFurniture("guitar-amp-set", propPath("guitar-amp-set"), {
      category: "lounge",
      slots: [
        slot({
          id: "stage",
          capability: "stage.guitar",
          destination: point(0, floorY, 0.9),
          approach: point(0, floorY, 0.9),
          rotationY: 0,
          clearance: { width: 0.9, depth: 0.9 },
        }),
      ],
    }),
  ],
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(propIds),
};

/** A door hangs in whatever wall it is put to, and cuts its opening into it. */
const door = (id: string, width: number, height: number): TownFurnitureDefinition =>
  drawnFurniture(id, [width + 0.16, 0.16], {
    category: "structure",
    more: { ...onWall(0, "preferred"), wallOpening: { width, height } },
  });
const doorOpenings = {
  "black-aluminum-glass-swing-door": [1.2, 2.4],
  "frameless-glass-swing-door": [1.2, 2.35],
  "frosted-privacy-glass-door": [1.1, 2.3],
  "wood-fire-acoustic-door": [1.05, 2.25],
  "single-sliding-glass-door": [1.2, 2.35],
  "double-meeting-glass-door": [1.8, 2.4],
} as const;
export const OFFICE_DOORS_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.doors.v1",
  furnitureModels: {},
  furnitureDefinitions: Object.entries(doorOpenings).map(([id, [width, height]]) => door(id, width, height)),
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(Object.keys(doorOpenings)),
};
