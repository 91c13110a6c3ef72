import { officeModelSizes } from "./model-sizes.ts";

/** A model that stands outside. Its footprint grows with its height. */
export interface OfficeExteriorAssetSpec {
  path: string;
  targetHeight: number;
  footprintAtTargetHeight?: readonly [width: number, depth: number];
  buildingPalette?: { body: readonly string[] };
  preserveAuthoredMaterials?: boolean;
  kind: "building" | "vegetation" | "street";
}

type Sizes = typeof officeModelSizes;
type Named<Folder extends string> = {
  [Path in keyof Sizes]: Path extends `${Folder}/${infer Name}` ? Name : never;
}[keyof Sizes];
export type OfficeExteriorAssetId =
  | Exclude<Named<"exterior">, "city-road-2lane" | "city-road-curve-2lane">
  | Named<"buildings">;

/** The first colour of a building's walls also serves where its model can't be drawn. */
const walls: Partial<Record<OfficeExteriorAssetId, string>> = {
  "chicken-restaurant": "#E4C683",
  "city-midrise": "#DBD0BC",
  "coffee-kiosk": "#14586C",
  "convenience-store": "#FBF8F1",
  "farm-big-barn": "#BD6E52",
  "farm-silo-house": "#FBF8F1",
  "garden-lounge-terrace": "#CB9F6C",
  "school-basketball-campus": "#DFA48E",
  "townhouse-balcony": "#AFCBCF",
  "townhouse-gable": "#DFA48E",
  "heritage-blue-barber": "#418696",
  "heritage-coastal-supply": "#FBF8F1",
  "heritage-concrete-fast-food": "#B7B5AA",
  "heritage-hutong-gate": "#8C989B",
  "heritage-lantern-inn": "#FBF8F1",
  "heritage-reform-grocery": "#97AA93",
  "heritage-weaver-house": "#DBD0BC",
};

export const OFFICE_EXTERIOR_ASSET_SPECS = Object.fromEntries(
  Object.entries(officeModelSizes).flatMap(([model, [width, height, depth]]) => {
    const [folder, name] = model.split("/") as [string, string];
    if (!/^(exterior|buildings)$/.test(folder) || name.startsWith("city-road")) return [];
    const wall = walls[name as OfficeExteriorAssetId];
    const spec: OfficeExteriorAssetSpec = {
      path: `models/agent-office/${model}.glb`,
      targetHeight: height,
      footprintAtTargetHeight: [width, depth],
      ...(wall ? { buildingPalette: { body: [wall] }, preserveAuthoredMaterials: true } : {}),
      kind: name.startsWith("nature-") ? "vegetation" : "building",
    };
    return [[name, spec]];
  }),
) as Record<OfficeExteriorAssetId, OfficeExteriorAssetSpec>;

export interface ExteriorBuildingAsset {
  id: OfficeExteriorAssetId;
  path: string;
  targetSize: readonly [width: number, height: number, depth: number];
  footprint: readonly [width: number, depth: number];
  fallbackColor: string;
  preserveAuthoredMaterials: boolean;
}
export function exteriorBuildingAsset(id: OfficeExteriorAssetId): ExteriorBuildingAsset {
  const {
    path,
    targetHeight,
    footprintAtTargetHeight: footprint,
    buildingPalette,
    preserveAuthoredMaterials,
  } = OFFICE_EXTERIOR_ASSET_SPECS[id];
  if (!footprint) throw new Error(`Exterior building "${id}" must define a footprint`);
  return {
    id,
    path,
    targetSize: [footprint[0], targetHeight, footprint[1]],
    footprint,
    fallbackColor: buildingPalette?.body[0] ?? "#D7D3C8",
    preserveAuthoredMaterials: preserveAuthoredMaterials === true,
  };
}
