import { BoundedMap } from "#shared/bounded-map.ts";
import {
  OFFICE_FURNITURE_CATALOG,
  TOWN_DEFAULT_LAYOUT_V1_ID,
  TOWN_DEFAULT_LAYOUT_V2_ID,
  townDefaultLayoutV1,
  townDefaultLayoutV2,
  townSourceLayoutId,
  townSystemObjects,
} from "../application/default-layouts.ts";
import {
  isOfficeLayoutPayload,
  migrateRetiredTownObjects,
  townLayoutCloudPayload,
  townLayoutFromCloud,
  type AgentOfficeLayout,
  type TownLayoutCloudPayload,
} from "../application/layout-wire.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import { withWorkstations } from "../editing/capacity.ts";
import { townOfficeSizeLimits, type TownOfficeSizeLimits } from "../editing/resize.ts";
import type { KeptLayout, Shelf } from "./shelf.ts";

/** For whom an office is. */
export interface OfficeTeam {
  stationCount: number;
  agentCount: number;
}
const systemLayouts: Record<string, (stationCount: number) => TownLayout> = {
  [TOWN_DEFAULT_LAYOUT_V1_ID]: townDefaultLayoutV1,
  [TOWN_DEFAULT_LAYOUT_V2_ID]: townDefaultLayoutV2,
};
const built = new BoundedMap<string, TownLayout>(4);
/** Always the same one, so that nobody builds a room anew that hasn't changed. */
function builtOffice(id: string, stationCount: number): TownLayout {
  const key = `${id}:${stationCount}`;
  const office = built.get(key) ?? (systemLayouts[id] ?? townDefaultLayoutV1)(stationCount);
  built.set(key, office);
  return office;
}

/** The offices that come with the house: what the cloud says, or else the ones that we know. */
export function systemOffices({ layouts }: Pick<Shelf, "layouts">): { id: string; name: string }[] {
  const told = layouts.filter(({ record }) => record.is_system).map(({ record: { id, name } }) => ({ id, name }));
  return told.length ? told : Object.keys(systemLayouts).map((id) => ({ id, name: id }));
}

/** An office never gets smaller than the one of the system from which it was made, for such a team. */
export const sizeLimitsOf = (
  { objects }: Pick<TownLayout, "objects">,
  { stationCount }: OfficeTeam,
): TownOfficeSizeLimits => townOfficeSizeLimits(builtOffice(townSourceLayoutId(objects), stationCount));

/** As it is kept and sent. Undefined when there is more in it than anybody could read back. */
export function payloadOf(layout: TownLayout, { stationCount }: OfficeTeam): TownLayoutCloudPayload | undefined {
  const town = townSystemObjects(layout.bounds, stationCount, layout.objects);
  const payload = townLayoutCloudPayload(layout, OFFICE_FURNITURE_CATALOG, town);
  return isOfficeLayoutPayload(payload) ? payload : undefined;
}

/** Why nobody can live in an office now: there are too many people for it, or another version has made it. */
export type OfficeFault = "cramped" | "strange";

function readOffice(record: AgentOfficeLayout, team: OfficeTeam): TownLayout | OfficeFault {
  const { bounds, gridSize } = builtOffice(TOWN_DEFAULT_LAYOUT_V1_ID, team.stationCount);
  try {
    const read = townLayoutFromCloud(record, {
      ownerId: null,
      bounds,
      gridSize,
      authoredSystemObjects: (own, objects) => townSystemObjects(own, team.stationCount, objects),
    });
    const { layout } = migrateRetiredTownObjects(read);
    // Whoever left out what this version doesn't know would delete it with the next change.
    const strange = layout.objects.find(({ definitionId }) => !OFFICE_FURNITURE_CATALOG.has(definitionId));
    if (strange) throw new Error(`Unsupported Vevaz Orezud catalog definition: ${strange.definitionId}`);
    return withWorkstations(layout, team.agentCount, sizeLimitsOf(layout, team), OFFICE_FURNITURE_CATALOG) ?? "cramped";
  } catch (error) {
    console.warn("[agent-office] a layout can't be shown:", error);
    return "strange";
  }
}
const read = new WeakMap<AgentOfficeLayout, { team: string; office: TownLayout | OfficeFault }>();
/** What was kept, as an office with a desk for everybody, or why it can't be one. */
export function officeFromRecord(record: AgentOfficeLayout, team: OfficeTeam): TownLayout | OfficeFault {
  const key = `${team.stationCount}:${team.agentCount}`;
  const known = read.get(record);
  if (known?.team === key) return known.office;
  const office = readOffice(record, team);
  read.set(record, { team: key, office });
  return office;
}

export function keptOffice({ record, isUnreadable }: KeptLayout, team: OfficeTeam): TownLayout | OfficeFault {
  if (isUnreadable) return "strange";
  const { id, is_system: isSystem, payload } = record;
  // A cloud may know the offices that we bring along by their names only.
  if (isSystem && !payload.objects.length && Object.hasOwn(systemLayouts, id))
    return builtOffice(id, team.stationCount);
  return officeFromRecord(record, team);
}

/** The office that the user has chosen, or the first one of the system. */
export function officeOf(id: string, { layouts }: Pick<Shelf, "layouts">, team: OfficeTeam): TownLayout {
  const chosen = layouts.find(({ record }) => record.id === id);
  if (!chosen && Object.hasOwn(systemLayouts, id)) return builtOffice(id, team.stationCount);
  const first = layouts.find(({ record }) => record.is_system && record.is_default);
  for (const kept of [chosen, first]) {
    const office = kept && keptOffice(kept, team);
    if (typeof office === "object") return office;
  }
  return builtOffice(TOWN_DEFAULT_LAYOUT_V1_ID, team.stationCount);
}
