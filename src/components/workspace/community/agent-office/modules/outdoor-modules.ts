import * as size from "../domain/dimensions.ts";
import {
  exteriorBuildingAsset,
  OFFICE_EXTERIOR_ASSET_SPECS,
  type OfficeExteriorAssetId,
} from "../domain/exterior-assets.ts";
import { townLocalArea } from "../domain/geometry.ts";
import type { TownLayoutObject } from "../domain/layout-record.ts";
import {
  GARDEN_STEPPING_STONE_SIZE,
  GARDEN_TOOL_SHED_SIZE,
  officeExteriorBackdropPlacements,
  officeExteriorForecourtPlacements,
  officeExteriorRearNeighbourhoodLayout,
  officeExteriorRearSchoolCampusPlacement,
  officeExteriorSideGardens,
  officeExteriorWestNeighbourhoodLayout,
  SCHOOL_BASKETBALL_CAMPUS_FOOTPRINT,
  type OfficeExteriorPlacement,
} from "../domain/parcels.ts";
import {
  officeEntryBenchPosition,
  officeExteriorLayout,
  officeRoomLayout,
  officeRoomLayoutAtDimensions,
  type OfficeExteriorLayout,
  type OfficeRoomLayout,
} from "../domain/room-layout.ts";
import { officeExteriorStreetLightPlacements } from "../domain/street.ts";
import {
  point,
  type OfficeFurnitureModelSpec,
  type TownDefaultObjectContext,
  type TownFurnitureDefinition,
  type TownOfficeModule,
} from "./furniture.ts";
import { thumbnails } from "./indoor-modules.ts";
import { drawnFurniture } from "./standard.ts";

const { PI } = Math;

const roomOf = ({ bounds, stationCount }: TownDefaultObjectContext): OfficeRoomLayout =>
  officeRoomLayoutAtDimensions(officeRoomLayout(stationCount), {
    width: bounds.maxX - bounds.minX,
    depth: bounds.maxZ - bounds.minZ,
  });
const exteriorOf = (context: TownDefaultObjectContext): OfficeExteriorLayout => officeExteriorLayout(roomOf(context));

const exteriorModel = (id: OfficeExteriorAssetId): OfficeFurnitureModelSpec => {
  const {
    path,
    targetHeight,
    footprintAtTargetHeight: [width, depth] = [1, 1],
    preserveAuthoredMaterials,
  } = OFFICE_EXTERIOR_ASSET_SPECS[id];
  return {
    url: path,
    targetSize: [width, targetHeight, depth],
    calibration: "height",
    ...(preserveAuthoredMaterials ? { preserveAuthoredMaterials } : {}),
  };
};
const exteriorModels = (ids: readonly OfficeExteriorAssetId[]) =>
  Object.fromEntries(ids.map((id) => [id, exteriorModel(id)]));

/** Something from outside that the catalogue offers under its own name. */
function outside(
  id: string,
  asset: OfficeExteriorAssetId,
  category: "decor" | "building",
  more: Partial<TownFurnitureDefinition> = {},
): TownFurnitureDefinition {
  const { targetSize } = exteriorModel(asset);
  const [width, height, depth] = targetSize;
  return {
    id: `catalog:${id}`,
    name: id,
    category,
    visual: { assetId: asset, modelKey: asset, legacyKind: "furniture-model", targetSize: { width, height, depth } },
    physicalFootprint: townLocalArea(width, depth),
    movable: true,
    rotatable: true,
    placementScope: "any",
    ...more,
  };
}
const building = (asset: OfficeExteriorAssetId, more?: Partial<TownFurnitureDefinition>): TownFurnitureDefinition => {
  const { footprint } = exteriorBuildingAsset(asset);
  return outside(asset, asset, "building", { physicalFootprint: townLocalArea(...footprint), ...more });
};

// Gardens
export const GARDEN_TOOL_SHED_OBJECT_ID = "garden-tool-shed";
export const GARDEN_WHEELBARROW_OBJECT_ID = "garden-wheelbarrow";
const fixtureKinds = [
  "garden-tool-shed",
  "garden-wheelbarrow",
  "garden-stepping-stone",
  "garden-fence-segment",
  "garden-gate-leaf",
] as const;

const fixture = (
  kind: (typeof fixtureKinds)[number],
  [width, depth]: readonly [number, number],
  more: Partial<TownFurnitureDefinition> = {},
): TownFurnitureDefinition =>
  drawnFurniture(kind, [width, depth], {
    category: "decor",
    more: { editorVisible: false, placementScope: "any", ...more },
  });

function defaultGardenObjects(context: TownDefaultObjectContext): TownLayoutObject[] {
  const room = roomOf(context);
  const exterior = officeExteriorLayout(room);
  const gardens = officeExteriorSideGardens(exterior, room.meetingCenterZ);
  const way = exterior.sideDoorCenterZ;
  const [left, right] = [
    exterior.officeHalfWidth + size.OFFICE_SIDE_GARDEN_PARCEL_INSET,
    exterior.officeHalfWidth + exterior.sideGardenWidth - size.OFFICE_SIDE_GARDEN_PARCEL_INSET,
  ];
  const fence = right - size.OFFICE_SIDE_GARDEN_FENCE_INSET;
  const gap = size.TOWN_NAVIGATION_PUBLIC_WIDTH / 2 + 0.2;
  const object = (
    id: string,
    kind: (typeof fixtureKinds)[number],
    x: number,
    z: number,
    rotationY = 0,
    long?: number,
  ): TownLayoutObject => ({
    id,
    definitionId: `catalog:${kind}`,
    position: point(x, 0, z),
    rotationY,
    ...(long === undefined ? {} : { scale: point(long / size.NEIGHBOURHOOD_FENCE_BASE_LENGTH, 1, 1) }),
    systemManaged: true,
  });
  const spans = [
    [-room.roomDepth / 2 + 0.2, way - gap],
    [way + gap, room.roomDepth / 2 - 0.2],
  ] as const;
  const stones = Array.from({ length: 3 }, (_, index) =>
    object(
      `garden-stepping-stone-${index}`,
      "garden-stepping-stone",
      left + 1.4 + index * 2.3,
      way + (index % 2 ? 0.1 : -0.1),
      index * 0.4,
    ),
  );
  return [
    ...gardens.flatMap(({ toolShed, wheelbarrow }) => [
      ...(toolShed
        ? [object(GARDEN_TOOL_SHED_OBJECT_ID, "garden-tool-shed", toolShed.position[0], toolShed.position[2])]
        : []),
      ...(wheelbarrow
        ? [
            object(
              GARDEN_WHEELBARROW_OBJECT_ID,
              "garden-wheelbarrow",
              wheelbarrow.position[0],
              wheelbarrow.position[2],
              0.6,
            ),
          ]
        : []),
    ]),
    ...spans.map(([from, to], index) =>
      object(
        `garden-fence-${index ? "front" : "rear"}`,
        "garden-fence-segment",
        fence,
        (from + to) / 2,
        PI / 2,
        to - from,
      ),
    ),
    ...gardens.flatMap(({ openGateLeaves = [] }) =>
      openGateLeaves.map(({ position, rotationY, length }, index) =>
        object(`garden-gate-leaf-${index}`, "garden-gate-leaf", position[0], position[1], rotationY, length),
      ),
    ),
    ...stones,
  ];
}
/** Placements that the garden draws as part of itself. */
export const GARDEN_DEFAULT_STATIC_PLACEMENT_IDS: readonly string[] = ["garden-rock"];

export const GARDEN_ASSETS_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.garden-assets.v1",
  furnitureModels: exteriorModels(["garden-lounge-terrace"]),
  furnitureDefinitions: [
    fixture("garden-tool-shed", [GARDEN_TOOL_SHED_SIZE[0], GARDEN_TOOL_SHED_SIZE[2]]),
    fixture("garden-wheelbarrow", [0.7, 1.3]),
    fixture("garden-stepping-stone", [GARDEN_STEPPING_STONE_SIZE[0], GARDEN_STEPPING_STONE_SIZE[2]], {
      collisionMode: "none",
    }),
    fixture("garden-fence-segment", [size.NEIGHBOURHOOD_FENCE_BASE_LENGTH, 0.1], {
      instanceScaleAffectsGeometry: true,
    }),
    fixture("garden-gate-leaf", [size.NEIGHBOURHOOD_FENCE_BASE_LENGTH, 0.08], { instanceScaleAffectsGeometry: true }),
    building("garden-lounge-terrace", { category: "decor" }),
  ],
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(["garden-lounge-terrace"]),
  defaultLayoutObjects: defaultGardenObjects,
};

// Streets: lamps, fences and all that grows
export const STREET_LIGHT_OBJECT_ID_PREFIX = "street-light-";
const plants = [
  "nature-birch",
  "nature-maple",
  "nature-bush-flowers",
  "nature-flower-clump",
  "nature-grass",
  "nature-grass-short",
  "nature-rock",
] as const;
const vegetationDefinitionIds: Partial<Record<OfficeExteriorAssetId, string>> = {
  ...Object.fromEntries(plants.map((id) => [id, `catalog:${id}`])),
  // Whole trees of the town have an entry of their own in the catalogue.
  "nature-birch": "catalog:exterior-nature-birch",
  "nature-maple": "catalog:exterior-nature-maple",
};

export function vegetationObject({
  id,
  asset,
  position: [x, y, z],
  rotationY,
  scale,
  scaleXZ = 1,
}: OfficeExteriorPlacement): TownLayoutObject | null {
  const definitionId = vegetationDefinitionIds[asset];
  if (!definitionId) return null;
  return {
    id,
    definitionId,
    position: point(x, y, z),
    rotationY,
    scale: point(scale * scaleXZ, scale, scale * scaleXZ),
    systemManaged: true,
  };
}

export function defaultExteriorStreetObjects(context: TownDefaultObjectContext): TownLayoutObject[] {
  const room = roomOf(context);
  const exterior = officeExteriorLayout(room);
  const [benchX, , benchZ] = officeEntryBenchPosition(room);
  const { width, depth } = size.OFFICE_ENTRY_BENCH_FOOTPRINT;
  const keepouts = {
    obstacles: [{ position: [benchX, benchZ] as const, size: [width, depth] as const, rotationY: 0 }],
    corridors: [],
  };
  const vegetation = [
    ...officeExteriorBackdropPlacements(exterior),
    ...officeExteriorSideGardens(exterior, room.meetingCenterZ).flatMap((garden) => garden.vegetation),
    ...officeExteriorForecourtPlacements(exterior, keepouts),
  ]
    .filter(
      ({ id, asset }) =>
        OFFICE_EXTERIOR_ASSET_SPECS[asset].kind === "vegetation" && !GARDEN_DEFAULT_STATIC_PLACEMENT_IDS.includes(id),
    )
    .map(vegetationObject)
    .filter((object) => object !== null);
  const fences = [officeExteriorWestNeighbourhoodLayout(exterior), officeExteriorRearNeighbourhoodLayout(exterior)]
    .flatMap(({ fenceSegments }) => fenceSegments)
    .map(({ id, position: [x, z], rotationY, length }): TownLayoutObject => ({
      id,
      definitionId: "catalog:neighbourhood-fence",
      position: point(x, 0, z),
      rotationY,
      scale: point(length / size.NEIGHBOURHOOD_FENCE_BASE_LENGTH, 1, 1),
      systemManaged: true,
    }));
  const lamps = officeExteriorStreetLightPlacements(exterior).map(
    ({ id, position: [x, z], rotationY }): TownLayoutObject => ({
      id: STREET_LIGHT_OBJECT_ID_PREFIX + id,
      definitionId: "catalog:street-light",
      position: point(x, size.OFFICE_ROAD_SURFACE_Y, z),
      rotationY,
      systemManaged: true,
    }),
  );
  return [...vegetation, ...fences, ...lamps];
}

const tree = (id: string, asset: OfficeExteriorAssetId): TownFurnitureDefinition =>
  // One walks below a crown; only the trunk is in the way.
  outside(id, asset, "decor", {
    physicalFootprint: townLocalArea(0.5, 0.5),
    uniformScale: { min: 0.6, max: 1.3, step: 0.05 },
  });
const shrub = (asset: OfficeExteriorAssetId): TownFurnitureDefinition =>
  outside(asset, asset, "decor", {
    uniformScale: { min: 0.5, max: 3, step: 0.1 },
    ...(/grass|clump/.test(asset) ? { collisionMode: "none" as const } : {}),
  });
const streetIds = [...plants, "exterior-nature-birch", "exterior-nature-maple", "street-light", "neighbourhood-fence"];
export const EXTERIOR_STREET_ASSETS_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.exterior-street.v1",
  furnitureModels: exteriorModels(plants),
  furnitureDefinitions: [
    drawnFurniture("street-light", [0.22, 0.22], {
      category: "structure",
      more: { lightFixture: true, placementScope: "any" },
    }),
    drawnFurniture("neighbourhood-fence", [size.NEIGHBOURHOOD_FENCE_BASE_LENGTH, 0.1], {
      category: "structure",
      more: { instanceScaleAffectsGeometry: true, placementScope: "any" },
    }),
    tree("exterior-nature-birch", "nature-birch"),
    tree("exterior-nature-maple", "nature-maple"),
    tree("nature-birch", "nature-birch"),
    tree("nature-maple", "nature-maple"),
    ...plants.slice(2).map(shrub),
  ],
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(streetIds),
  defaultLayoutObjects: defaultExteriorStreetObjects,
};

// Landmarks and houses
export const SCHOOL_BASKETBALL_CAMPUS_DEFAULT_OBJECT_ID = "school-basketball-campus";
export const SCHOOL_BASKETBALL_CAMPUS_DEFINITION_ID = "catalog:school-basketball-campus";
export const SCHOOL_BASKETBALL_CAMPUS_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.school-basketball-campus.v1",
  furnitureModels: exteriorModels(["school-basketball-campus"]),
  furnitureDefinitions: [
    building("school-basketball-campus", { physicalFootprint: townLocalArea(...SCHOOL_BASKETBALL_CAMPUS_FOOTPRINT) }),
  ],
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(["school-basketball-campus"]),
  defaultLayoutObjects(context) {
    const {
      position: [x, y, z],
      rotationY,
    } = officeExteriorRearSchoolCampusPlacement(exteriorOf(context));
    return [
      {
        id: SCHOOL_BASKETBALL_CAMPUS_DEFAULT_OBJECT_ID,
        definitionId: SCHOOL_BASKETBALL_CAMPUS_DEFINITION_ID,
        position: point(x, y, z),
        rotationY,
        editable: true,
      },
    ];
  },
};

export const EXTERIOR_BUILDING_DEFAULT_PLACEMENT_ID_BY_ASSET = {
  "townhouse-gable": "rear-townhouse-gable",
  "townhouse-balcony": "rear-townhouse-balcony",
  "farm-silo-house": "rear-farm-silo-house",
  "coffee-kiosk": "rear-coffee-kiosk",
  "city-midrise": "rear-city-midrise",
  "farm-big-barn": "rear-farm-big-barn",
  "convenience-store": "front-convenience-store",
  "chicken-restaurant": "front-chicken-restaurant",
} as const;
export const EXTERIOR_BUILDING_ASSET_IDS = Object.keys(
  EXTERIOR_BUILDING_DEFAULT_PLACEMENT_ID_BY_ASSET,
) as (keyof typeof EXTERIOR_BUILDING_DEFAULT_PLACEMENT_ID_BY_ASSET)[];

export function defaultExteriorBuildingObjects(context: TownDefaultObjectContext): TownLayoutObject[] {
  const placements = officeExteriorBackdropPlacements(exteriorOf(context));
  return EXTERIOR_BUILDING_ASSET_IDS.flatMap((asset) => {
    const placement = placements.find(({ id }) => id === EXTERIOR_BUILDING_DEFAULT_PLACEMENT_ID_BY_ASSET[asset]);
    if (!placement) return [];
    const {
      id,
      position: [x, y, z],
      rotationY,
      scale,
    } = placement;
    return [
      {
        id,
        definitionId: `catalog:${asset}`,
        position: point(x, y, z),
        rotationY,
        scale: point(scale, scale, scale),
        systemManaged: true,
      },
    ];
  });
}
const withPicture = EXTERIOR_BUILDING_ASSET_IDS.filter((id) => !/midrise|farm/.test(id));
export const EXTERIOR_BUILDINGS_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.exterior-buildings.v1",
  furnitureModels: exteriorModels(EXTERIOR_BUILDING_ASSET_IDS),
  // What has no picture belongs to the backdrop alone.
  furnitureDefinitions: EXTERIOR_BUILDING_ASSET_IDS.map((id) =>
    building(id, withPicture.includes(id) ? {} : { editorVisible: false }),
  ),
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(withPicture, { "coffee-kiosk": "webp" }),
  defaultLayoutObjects: defaultExteriorBuildingObjects,
};

const heritage = [
  "blue-barber",
  "coastal-supply",
  "concrete-fast-food",
  "hutong-gate",
  "lantern-inn",
  "reform-grocery",
  "weaver-house",
].map((name) => `heritage-${name}` as OfficeExteriorAssetId);
export const HERITAGE_BUILDINGS_OFFICE_MODULE: TownOfficeModule = {
  id: "morvane.office.heritage-buildings.v1",
  furnitureModels: exteriorModels(heritage),
  furnitureDefinitions: heritage.map((id) => building(id)),
  catalogItems: [],
  catalogThumbnailPaths: thumbnails(heritage),
};
