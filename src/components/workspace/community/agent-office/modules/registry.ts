import type { TownLayoutObject } from "../domain/layout-record.ts";
import {
  assertDefaultLayoutObject,
  CATALOG_THUMBNAIL_ROOT,
  createTownFurnitureCatalog,
  type OfficeFurnitureModelSpec,
  type TownDefaultObjectContext,
  type TownFurnitureCatalog,
  type TownFurnitureDefinition,
  type TownOfficeCatalogItem,
  type TownOfficeModule,
} from "./furniture.ts";
import {
  BILLIARDS_TABLE_OFFICE_MODULE,
  DINING_TABLE_CHAIR_OFFICE_MODULE,
  OFFICE_DOORS_OFFICE_MODULE,
  REFERENCE_OFFICE_PROPS_MODULE,
  thumbnails,
  WORKSTATION_VARIANTS_OFFICE_MODULE,
} from "./indoor-modules.ts";
import {
  EXTERIOR_BUILDINGS_OFFICE_MODULE,
  EXTERIOR_STREET_ASSETS_OFFICE_MODULE,
  GARDEN_ASSETS_OFFICE_MODULE,
  HERITAGE_BUILDINGS_OFFICE_MODULE,
  SCHOOL_BASKETBALL_CAMPUS_OFFICE_MODULE,
} from "./outdoor-modules.ts";
import { PARTITION_WALL_FINISHES, standardFurnitureDefinitions, standardFurnitureModels } from "./standard.ts";

export interface TownOfficeModuleRegistry {
  furnitureModels: Readonly<Record<string, OfficeFurnitureModelSpec>>;
  furnitureDefinitions: readonly TownFurnitureDefinition[];
  catalogItems: readonly TownOfficeCatalogItem[];
  catalogThumbnailPaths: Readonly<Record<string, string>>;
  defaultLayoutObjects: (context: TownDefaultObjectContext) => TownLayoutObject[];
}

/** Both records as one. A key that both define would hide one of them, so it is a fault of the built-in data. */
export function mergeTownOfficeModuleRecords<Value>(
  base: Readonly<Record<string, Value>>,
  registered: Readonly<Record<string, Value>>,
  label: string,
): Record<string, Value> {
  const twice = Object.keys(registered).find((key) => Object.hasOwn(base, key));
  if (twice !== undefined) throw new Error(`Office module ${label} "${twice}" is defined twice`);
  return { ...base, ...registered };
}

export function registerTownOfficeModules(modules: readonly TownOfficeModule[]): TownOfficeModuleRegistry {
  const merged = <Value>(pick: (module: TownOfficeModule) => Readonly<Record<string, Value>>, label: string) =>
    modules.reduce<Record<string, Value>>((all, module) => mergeTownOfficeModuleRecords(all, pick(module), label), {});
  const own = new Map(modules.map((module) => [module, new Set(module.furnitureDefinitions.map(({ id }) => id))]));
  return {
    furnitureModels: merged((module) => module.furnitureModels, "furniture model"),
    furnitureDefinitions: modules.flatMap(({ furnitureDefinitions }) => furnitureDefinitions),
    catalogItems: modules.flatMap(({ catalogItems }) => catalogItems),
    catalogThumbnailPaths: merged((module) => module.catalogThumbnailPaths, "thumbnail"),
    defaultLayoutObjects: (context) =>
      modules.flatMap((module) => {
        const objects = module.defaultLayoutObjects?.(context) ?? [];
        for (const object of objects) assertDefaultLayoutObject(module, object, own.get(module)!);
        return objects;
      }),
  };
}

/** Adding a module is a line here; everything else reads what they give together. */
export const TOWN_OFFICE_MODULE_REGISTRY = registerTownOfficeModules([
  BILLIARDS_TABLE_OFFICE_MODULE,
  DINING_TABLE_CHAIR_OFFICE_MODULE,
  WORKSTATION_VARIANTS_OFFICE_MODULE,
  REFERENCE_OFFICE_PROPS_MODULE,
  GARDEN_ASSETS_OFFICE_MODULE,
  EXTERIOR_STREET_ASSETS_OFFICE_MODULE,
  SCHOOL_BASKETBALL_CAMPUS_OFFICE_MODULE,
  EXTERIOR_BUILDINGS_OFFICE_MODULE,
  HERITAGE_BUILDINGS_OFFICE_MODULE,
  OFFICE_DOORS_OFFICE_MODULE,
]);

export const appendTownOfficeModuleDefinitions = (
  base: readonly TownFurnitureDefinition[],
): TownFurnitureDefinition[] => [...base, ...TOWN_OFFICE_MODULE_REGISTRY.furnitureDefinitions];
export const appendTownOfficeModuleCatalogItems = (base: readonly TownOfficeCatalogItem[]): TownOfficeCatalogItem[] => [
  ...base,
  ...TOWN_OFFICE_MODULE_REGISTRY.catalogItems,
];
export const appendTownOfficeModuleDefaultLayoutObjects = (
  base: readonly TownLayoutObject[],
  context: TownDefaultObjectContext,
): TownLayoutObject[] => [...base, ...TOWN_OFFICE_MODULE_REGISTRY.defaultLayoutObjects(context)];

export const OFFICE_FURNITURE_MODEL_SPECS: Readonly<Record<string, OfficeFurnitureModelSpec>> =
  mergeTownOfficeModuleRecords(standardFurnitureModels, TOWN_OFFICE_MODULE_REGISTRY.furnitureModels, "furniture model");

/** The newer reference counts; layouts from before it have only the other. */
export function resolveOfficeFurnitureModelKey(
  visual: { assetId?: string; modelKey?: string } | null | undefined,
): string | null {
  return (
    [visual?.assetId, visual?.modelKey].find(
      (key) => key !== undefined && key !== "" && Object.hasOwn(OFFICE_FURNITURE_MODEL_SPECS, key),
    ) ?? null
  );
}

/** Every definition that a layout can name. */
export const TOWN_FURNITURE_CATALOG: TownFurnitureCatalog = createTownFurnitureCatalog(
  appendTownOfficeModuleDefinitions(standardFurnitureDefinitions),
);

const builtInThumbnails = thumbnails([
  "workstation-set",
  "meeting-set",
  "sofa-three-seat",
  "coffee-table-oval",
  "floor-lamp",
  ...PARTITION_WALL_FINISHES.map((finish) => `partition-wall-${finish}`),
  "wall-window",
  "detective-bookshelf",
  "detective-lockers",
  "kitchen-fridge",
  "water-cooler",
  "coffee-counter",
  "wall-cabinet",
  "treadmill",
  "exercise-mat",
  "barbell",
  "wall-television",
  "plant-broadleaf",
  "plant-succulent",
  "shiba-inu",
  "toilet",
  "sink",
  "mirror",
  "toilet-paper",
  "rug-warm",
  "rug-green",
  "rug-blue",
  "rug-neutral",
]);
export const AGENT_OFFICE_CATALOG_THUMBNAIL_PATHS = mergeTownOfficeModuleRecords(
  builtInThumbnails,
  TOWN_OFFICE_MODULE_REGISTRY.catalogThumbnailPaths,
  "thumbnail",
);
export const FALLBACK_THUMBNAIL_PATH = `${CATALOG_THUMBNAIL_ROOT}/unavailable.svg`;
export const hasCatalogThumbnail = (itemId: string): boolean =>
  Object.hasOwn(AGENT_OFFICE_CATALOG_THUMBNAIL_PATHS, itemId);
export const agentOfficeCatalogThumbnailPath = (itemId: string): string | null =>
  hasCatalogThumbnail(itemId) ? AGENT_OFFICE_CATALOG_THUMBNAIL_PATHS[itemId]! : null;
