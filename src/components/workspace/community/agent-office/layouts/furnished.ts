import {
  OFFICE_FURNITURE_CATALOG,
  TOWN_DEFAULT_LAYOUT_V1_ID,
  TOWN_DEFAULT_LAYOUT_V2_ID,
  townDefaultLayoutV1,
  townDefaultLayoutV2,
  townSystemObjects,
} from "../application/default-layouts.ts";
import {
  migrateRetiredTownObjects,
  townLayoutCloudPayload,
  townLayoutFromCloud,
  type AgentOfficeLayout,
  type TownLayoutCloudPayload,
} from "../application/layout-wire.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import { withWorkstations } from "../editing/capacity.ts";
import { townOfficeSizeLimits, type TownOfficeSizeLimits } from "../editing/resize.ts";
import type { Shelf } from "./shelf.ts";

/** For whom an office is. */
export interface OfficeTeam {
  stationCount: number;
  agentCount: number;
}
const systemLayouts: Record<string, (stationCount: number) => TownLayout> = {
  [TOWN_DEFAULT_LAYOUT_V1_ID]: townDefaultLayoutV1,
  [TOWN_DEFAULT_LAYOUT_V2_ID]: townDefaultLayoutV2,
};
export const SYSTEM_LAYOUT_IDS: readonly string[] = Object.keys(systemLayouts);
export const isSystemLayoutId = (id: string): boolean => Object.hasOwn(systemLayouts, id);

/** An office never gets smaller than the one that the system gives such a team. */
export const sizeLimitsOf = ({ stationCount }: OfficeTeam): TownOfficeSizeLimits =>
  townOfficeSizeLimits(townDefaultLayoutV1(stationCount));

export const payloadOf = (layout: TownLayout, { stationCount }: OfficeTeam): TownLayoutCloudPayload =>
  townLayoutCloudPayload(layout, OFFICE_FURNITURE_CATALOG, townSystemObjects(layout.bounds, stationCount));

/** What was kept, as an office with a desk for everybody. Undefined when it can't be one. */
export function officeFromRecord(record: AgentOfficeLayout, team: OfficeTeam): TownLayout | undefined {
  const limits = sizeLimitsOf(team);
  const { bounds, gridSize } = townDefaultLayoutV1(team.stationCount);
  try {
    const read = townLayoutFromCloud(record, {
      ownerId: null,
      bounds,
      gridSize,
      authoredSystemObjects: (own) => townSystemObjects(own, team.stationCount),
    });
    const { layout } = migrateRetiredTownObjects(read);
    const known = layout.objects.filter(({ definitionId }) => OFFICE_FURNITURE_CATALOG.has(definitionId));
    return withWorkstations({ ...layout, objects: known }, team.agentCount, limits, OFFICE_FURNITURE_CATALOG);
  } catch (error) {
    console.warn("[agent-office] a layout can't be shown:", error);
    return undefined;
  }
}

/** The office that the user has chosen, or the first one of the system. */
export function officeOf(id: string, { layouts }: Pick<Shelf, "layouts">, team: OfficeTeam): TownLayout {
  const kept = layouts.find(({ record }) => record.id === id);
  const own = kept && officeFromRecord(kept.record, team);
  return own ?? (systemLayouts[id] ?? townDefaultLayoutV1)(team.stationCount);
}
