import { objectAreas } from "../application/reachability.ts";
import { townLayoutObjectIsSystemManaged, type TownLayout } from "../domain/layout-record.ts";
import { issuesOf, type TownPlacementContext, type TownPlacementIssue, validateTownRug } from "../editing/placement.ts";

/** All faults of what the user may change. The editor itself only looks at what was moved. */
export function layoutFaults(layout: TownLayout, context: TownPlacementContext): TownPlacementIssue[] {
  const areas = layout.objects.flatMap((object) => objectAreas(object, context.catalog) ?? []);
  return [
    ...layout.objects.flatMap((object): TownPlacementIssue[] =>
      context.catalog.has(object.definitionId) ? [] : [{ code: "definition-not-found", objectId: object.id }],
    ),
    ...areas.flatMap((one, index) =>
      // What the system placed is right by itself.
      townLayoutObjectIsSystemManaged(one.object) ? [] : issuesOf(one, areas.slice(index + 1), context),
    ),
    ...layout.rugs.flatMap((rug) => validateTownRug(rug, context)),
  ];
}
