import type { TFunction } from "i18next";
import { withCommas } from "#src/utils/with-commas.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import { TOWN_LAYOUT_LIMITS } from "../domain/dimensions.ts";
import { groupOf, townWorkstations } from "../editing/draft.ts";
import type { TownRefusal } from "../editing/layout-editor.ts";
import type { TownSelection } from "../editing/pieces.ts";
import type { TownPlacementIssue } from "../editing/placement.ts";
import { TOWN_OFFICE_CATALOG_ITEMS, townOfficeCatalogItem } from "../modules/catalog-items.ts";
import type { TownFurnitureCatalog, TownOfficeCatalogItem } from "../modules/furniture.ts";

type T = TFunction<"furnishing">;

export const furnishingTabs = [
  "work",
  "meeting",
  "lounge",
  "kitchen",
  "fitness",
  "plants",
  "bathroom",
  "walls",
  "outside",
  "rugs",
] as const;
export type FurnishingTab = (typeof furnishingTabs)[number];

const tabs: Partial<Record<TownOfficeCatalogItem["category"], FurnishingTab>> = {
  work: "work",
  meeting: "meeting",
  utility: "kitchen",
  fitness: "fitness",
  bathroom: "bathroom",
  structure: "walls",
  building: "outside",
};
/** Where a user looks for it. */
export function tabOf({ id, kind, category }: TownOfficeCatalogItem): FurnishingTab {
  if (kind === "rug") return "rugs";
  if (/^(exterior-|garden-|street-|neighbourhood-)/.test(id)) return "outside";
  return /^(plant|nature)-/.test(id) ? "plants" : (tabs[category] ?? "lounge");
}
export const itemsOfTab = (tab: FurnishingTab): TownOfficeCatalogItem[] =>
  TOWN_OFFICE_CATALOG_ITEMS.filter((item) => tabOf(item) === tab);

export const itemName = (t: T, itemId: string): string => t(`items.${itemId as "mirror"}`);

/** What a piece in the room is called. Parts of a set have the set's name. */
function pieceName(t: T, layout: TownLayout, id: string, catalog: TownFurnitureCatalog): string | undefined {
  const members = groupOf(layout, id);
  if (townWorkstations({ objects: members }, catalog).length) return itemName(t, "workstation-set");
  const set = /^group:([\w-]+):/.exec(members[0]?.groupId ?? "")?.[1];
  const named = [set, ...members.map(({ definitionId }) => definitionId.replace(/^catalog:/, ""))];
  const isRoot = ({ definitionId, groupRoot }: { definitionId: string; groupRoot?: true }) =>
    groupRoot === true && members.some((member) => member.definitionId === definitionId);
  const known =
    named.find((one) => one !== undefined && townOfficeCatalogItem(one)) ??
    TOWN_OFFICE_CATALOG_ITEMS.find((item) => item.kind === "object" && item.parts.some(isRoot))?.id;
  return known && itemName(t, known);
}

/** What a piece or a rug is called. */
export function selectionName(
  t: T,
  layout: TownLayout,
  { kind, id }: TownSelection,
  catalog: TownFurnitureCatalog,
): string | undefined {
  if (kind === "object") return pieceName(t, layout, id, catalog);
  const rug = layout.rugs.find((one) => one.id === id);
  return rug && (townOfficeCatalogItem(rug.styleId) ? itemName(t, rug.styleId) : t("rug"));
}

export function issueText(t: T, issue: TownPlacementIssue, layout: TownLayout, catalog: TownFurnitureCatalog): string {
  const { code, objectId, otherObjectId } = issue;
  if (code === "activity-clearance-overlap") {
    const isDesk = [objectId, otherObjectId].some(
      (id) => id !== undefined && townWorkstations({ objects: groupOf(layout, id) }, catalog).length > 0,
    );
    if (isDesk) return t("issue.desk");
  } else if (code === "outside-bounds")
    return t(issue.ground ? `issue.outside-${issue.ground}` : "issue.outside-bounds");
  else if (code !== "physical-overlap" && code !== "unreachable") return t(`issue.${code}`);
  const about = code === "unreachable" ? [objectId, ...(issue.otherObjectIds ?? [])] : [otherObjectId];
  const names = about.flatMap((id) => (id && pieceName(t, layout, id, catalog)) || []);
  const counted = [...Map.groupBy(names, (name) => name)].map(([name, { length }]) =>
    length > 1 ? `${length} × ${name}` : name,
  );
  const other = withCommas(counted, "names");
  return other ? t(`issue.${code}`, { other }) : t(`issue.${code}-unnamed`);
}

const MOST_NAMED = 3;
const most: Record<string, number> = {
  "furniture-limit": TOWN_LAYOUT_LIMITS.furnitureInstances,
  "light-limit": TOWN_LAYOUT_LIMITS.lightFixtures,
  "rug-limit": TOWN_LAYOUT_LIMITS.rugs,
  "layout-limit": TOWN_LAYOUT_LIMITS.customLayoutsPerAccount,
};
export function refusalText(t: T, refusal: TownRefusal, layout: TownLayout, catalog: TownFurnitureCatalog): string {
  if ("issue" in refusal) return issueText(t, refusal.issue, layout, catalog);
  if ("code" in refusal) return t(`refused.${refusal.code}`, { most: most[refusal.code] });
  const names = refusal.displaced.flatMap((selection) => selectionName(t, layout, selection, catalog) ?? []);
  const pieces = withCommas([...new Set(names)].slice(0, MOST_NAMED), "names");
  return pieces ? t("refused.displaced", { pieces }) : t("refused.invalid");
}
