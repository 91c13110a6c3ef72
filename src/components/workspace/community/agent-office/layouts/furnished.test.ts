import { expect, test, vi } from "vitest";
import { OFFICE_FURNITURE_CATALOG as catalog } from "../application/default-layouts.ts";
import type { AgentOfficeLayout, TownLayoutCloudPayload } from "../application/layout-wire.ts";
import { townLayoutOfficeSize, type TownLayout } from "../domain/layout-record.ts";
import { createTownLayoutDraft, townWorkstations } from "../editing/draft.ts";
import { LayoutEditor } from "../editing/layout-editor.ts";
import { officeFromRecord, officeOf, payloadOf, sizeLimitsOf, type OfficeTeam } from "./furnished.ts";
import { emptyShelf } from "./shelf.ts";

const recordOf = (payload: TownLayoutCloudPayload): AgentOfficeLayout => ({
  id: "ours",
  name: "Ours",
  is_system: false,
  is_default: false,
  deletable: true,
  editable: true,
  schema_version: 1,
  payload,
  revision: 1,
  created_at: "",
  updated_at: "",
});
function editorOf(id: string, team: OfficeTeam): LayoutEditor {
  const office = officeOf(id, emptyShelf, team);
  return new LayoutEditor(createTownLayoutDraft(office), { catalog, ...team, limits: sizeLimitsOf(office, team) });
}
/** As another computer reads it. */
function elsewhere(office: TownLayout, team: OfficeTeam): TownLayout {
  const payload = payloadOf(office, team);
  expect(payload).toBeDefined();
  const read = officeFromRecord(recordOf(JSON.parse(JSON.stringify(payload)) as TownLayoutCloudPayload), team);
  expect(read).toBeTypeOf("object");
  return read as TownLayout;
}
const contentOf = ({ objects, rugs, bounds }: TownLayout) => ({
  objects: objects.toSorted((one, other) => (one.id < other.id ? -1 : 1)),
  rugs,
  bounds,
});

test.each([1, 6, 10, 40, 86, 120])(
  "each office of the house, changed and enlarged for %i agents, comes back as it was",
  (agentCount) => {
    const team = { agentCount, stationCount: Math.max(6, agentCount) };
    for (const id of ["town-default-v1", "town-default-v2"]) {
      const editor = editorOf(id, team);
      expect(contentOf(elsewhere(editor.layout, team))).toEqual(contentOf(editor.layout));
      const { minX, maxX, minZ, maxZ } = editor.layout.bounds;
      const size = { width: maxX - minX + 5.76, depth: maxZ - minZ + 5.76 };
      editor.resizeOffice(size);
      expect(townLayoutOfficeSize(editor.layout).depth).toBeCloseTo(size.depth);
      for (const item of ["workstation-set", "plant-broadleaf", "wall-chart"]) editor.placeSomewhere(item);
      expect([editor.state.refusal, editor.state.draft.undoStack.length]).toEqual([null, 4]);
      const there = elsewhere(editor.layout, team);
      expect(contentOf(there)).toEqual(contentOf(editor.layout));
      // And a copy of it once more.
      expect(contentOf(elsewhere(there, team))).toEqual(contentOf(there));
    }
  },
);

test("an office is full when the cloud takes no more, however large the team is", () => {
  const team = { agentCount: 120, stationCount: 120 };
  const editor = editorOf("town-default-v2", team);
  editor.clear();
  for (let count = 0; count < 200 && !editor.state.refusal; count++) editor.placeSomewhere("nature-grass-short");
  expect(editor.state.refusal).toEqual({ code: "furniture-limit" });
  expect(townWorkstations(elsewhere(editor.layout, team), catalog)).toHaveLength(120);
});

test("furniture of a newer version isn't left out: such an office isn't shown at all", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const team = { agentCount: 6, stationCount: 6 };
  const payload = payloadOf(officeOf("town-default-v1", emptyShelf, team), team)!;
  const [first, ...rest] = payload.objects;
  const newer = { ...payload, objects: [{ ...first!, definition_id: "catalog:hologram" }, ...rest] };
  expect(officeFromRecord(recordOf(newer), team)).toBe("strange");
  warn.mockRestore();
});
