import { expect, test } from "vitest";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { townLayoutOfficeSize, type TownLayoutObject } from "../domain/layout-record.ts";
import { TOWN_OFFICE_CATALOG_ITEMS } from "../modules/catalog-items.ts";
import { createTownLayoutDraft, townWorkstations } from "./draft.ts";
import { LayoutEditor } from "./layout-editor.ts";
import { anchorOf, handlesOf, selectablePieces, selectionAt } from "./pieces.ts";
import { townOfficeSizeLimits } from "./resize.ts";

const catalog = OFFICE_FURNITURE_CATALOG;
const layout = townDefaultLayoutV1(6);
const { width, depth } = townLayoutOfficeSize(layout);
const begin = (agentCount = 6) =>
  new LayoutEditor(createTownLayoutDraft(layout), {
    catalog,
    stationCount: 6,
    agentCount,
    limits: townOfficeSizeLimits(layout),
  });
const at = (x: number, z: number) => ({ x, y: 0, z });
/** From above, a little from the front. */
const sight = (x: number, z: number) => ({ floor: at(x, z), towards: { x: 0, y: 0.9, z: Math.sqrt(1 - 0.81) } });
const find = (editor: LayoutEditor, part: string) =>
  editor.layout.objects.find(({ definitionId }) => definitionId.includes(part))!;

test("every kind of the catalogue can be put somewhere, and undone", () => {
  const editor = begin();
  const places: [number, number][] = [];
  for (let z = -depth / 2; z <= depth / 2 + 0.1; z += 0.72)
    for (let x = -width / 2 - 14; x <= width / 2 + 0.1; x += 0.72) places.push([x, z]);
  const homeless = TOWN_OFFICE_CATALOG_ITEMS.filter(({ id }) => {
    editor.startPlacing(id);
    const isPlaced = places.some(([x, z]) => {
      editor.carryTo(at(x, z));
      if (editor.state.carried!.issues.length) return false;
      editor.drop();
      return true;
    });
    if (!isPlaced) {
      editor.cancel();
      return true;
    }
    expect(editor.state).toMatchObject({ placing: null, carried: null, refusal: null });
    expect(editor.state.draft.dirty).toBe(true);
    editor.undo();
    return editor.state.draft.dirty || editor.state.selection !== null;
  });
  expect(homeless.map(({ id }) => id)).toEqual([]);
});

test("whoever has no pointer gets to every piece, and from there on to the next", () => {
  const editor = begin();
  const all = selectablePieces(editor.layout, catalog);
  const step = (direction: -1 | 1) => {
    editor.selectNext(direction);
    const { selection } = editor.state;
    editor.select(null);
    return selection;
  };
  expect(all.map(() => step(1))).toEqual(all);
  expect([step(1), step(-1), step(-1)]).toEqual([all[0], all.at(-1), all.at(-2)]);
  editor.placeSomewhere("plant-succulent");
  const placed = editor.state.selection;
  expect([step(-1), step(1)]).toEqual([expect.anything(), placed]);
});

test("a release where something can't stand changes nothing, and says why", () => {
  const editor = begin();
  const sofa = find(editor, "sofa");
  const desk = townWorkstations(layout, catalog)[0]!;
  editor.select({ kind: "object", id: sofa.id });
  editor.grab(at(sofa.position.x + 0.3, sofa.position.z));
  editor.carryTo(at(desk.position.x, desk.position.z));
  expect(editor.state.carried!.issues).not.toEqual([]);
  editor.drop();
  expect(editor.layout).toBe(layout);
  expect(editor.state.refusal).toHaveProperty("issue.objectId", sofa.id);
  // Within reach of where it was, it moves by whole steps and keeps its distance from the pointer.
  editor.grab(at(sofa.position.x + 0.3, sofa.position.z));
  editor.carryTo(at(sofa.position.x + 0.3 + 0.19, sofa.position.z));
  editor.drop();
  const moved = find(editor, "sofa");
  expect(Math.abs(moved.position.x - sofa.position.x)).toBeLessThan(0.37);
  expect(moved.position.x).not.toBe(sofa.position.x);
});

test("a handle whose pointer got lost doesn't stick to the next move", () => {
  const editor = begin();
  const rug = editor.layout.rugs.find(({ id }) => id.includes("lounge"))!;
  editor.select({ kind: "rug", id: rug.id });
  editor.pull(handlesOf(rug, catalog)[2]!);
  editor.grab(rug.position);
  editor.carryTo({ ...rug.position, x: rug.position.x + 0.72 });
  editor.drop();
  const { width, depth, position } = editor.layout.rugs.find(({ id }) => id === rug.id)!;
  expect([width, depth]).toEqual([rug.width, rug.depth]);
  expect(position.x).toBeGreaterThan(rug.position.x);
});

test("a piece that is deleted in the hand leaves nothing there", () => {
  const editor = begin();
  const sofa = find(editor, "sofa");
  editor.select({ kind: "object", id: sofa.id });
  editor.grab(sofa.position);
  editor.remove();
  editor.carryTo(at(0, 0));
  editor.drop();
  expect(editor.state).toMatchObject({ carried: null, selection: null, refusal: null });
  expect(find(editor, "sofa")).toBeUndefined();
});

test("one takes what one sees: the nearest piece, the whole set, and a rug only where nothing stands on it", () => {
  const editor = begin();
  const sofa = find(editor, "sofa");
  const behind = sight(sofa.position.x, sofa.position.z - 0.7);
  expect(selectionAt(layout, behind, catalog)).toEqual({ kind: "object", id: sofa.id });
  const [desk] = townWorkstations(layout, catalog);
  const chair = layout.objects.find(({ groupId, id }) => groupId === desk!.groupId && id !== desk!.id)!;
  const onChair = selectionAt(layout, sight(chair.position.x, chair.position.z), catalog)!;
  expect(layout.objects.find(({ id }) => id === onChair.id)!.groupId).toBe(desk!.groupId);
  const rug = layout.rugs.find(({ id }) => id.includes("lounge"))!;
  const corner = sight(rug.position.x + rug.width / 2 - 0.1, rug.position.z + rug.depth / 2 - 0.1);
  expect(selectionAt(layout, corner, catalog)).toEqual({ kind: "rug", id: rug.id });
  expect(selectionAt(layout, sight(0, depth / 2 + 5), catalog)).toBeUndefined();
});

const selected = (editor: LayoutEditor) => editor.pieceOf(editor.state.selection!) as TownLayoutObject;
function placedWall(editor: LayoutEditor, z: number): TownLayoutObject {
  editor.startPlacing("partition-wall-white");
  editor.carryTo(at(0, z));
  for (let x = -width / 2 + 1; x < width / 2 && editor.state.carried!.issues.length; x += 0.36)
    editor.carryTo(at(x, z));
  editor.drop();
  return selected(editor);
}
const lengthOf = (one: TownLayoutObject) =>
  catalog.get(one.definitionId)!.wallSegment!.baseLength * (one.scale?.x ?? 1);

test("a wall's end stays with the pointer on its knob, and goes one step for each press of a button", () => {
  const editor = begin();
  editor.clear();
  const first = lengthOf(placedWall(editor, depth / 2 - 2.52));
  const steps = () => (lengthOf(selected(editor)) - first) / layout.gridSize;
  for (const count of [1, 2, 3, 4]) {
    editor.lengthen(1);
    expect(steps()).toBeCloseTo(count);
  }
  editor.setWallDisplay("hidden");
  editor.lengthen(-1);
  expect(steps()).toBeCloseTo(3);
  const pull = (by: number) => {
    const knob = handlesOf(selected(editor), catalog)[1]!;
    // What one sees behind a knob that stands high over the floor.
    const behind = at(knob.end.x + 0.8, knob.end.z - 1.5);
    editor.pull(knob, behind);
    editor.carryTo(at(behind.x + by, behind.z));
    editor.drop();
  };
  const { draft } = editor.state;
  pull(0.01);
  expect(editor.state.draft).toBe(draft);
  pull(-layout.gridSize);
  expect(steps()).toBeCloseTo(2);
});

test("by the keyboard a wall leaves the one that it meets", () => {
  const editor = begin();
  editor.clear();
  const row = depth / 2 - 2.52;
  const first = placedWall(editor, row);
  editor.startPlacing("partition-wall-white");
  editor.carryTo(at(first.position.x + lengthOf(first) + 0.2, row));
  editor.drop();
  const { x, z } = selected(editor).position;
  expect(x - first.position.x).toBeCloseTo(lengthOf(first));
  editor.nudge(0, -1);
  expect(z - selected(editor).position.z).toBeCloseTo(layout.gridSize / 2);
});

test("a door can be turned for the wall that it is put into, and stays flat on a wall of the office", () => {
  const editor = begin();
  editor.clear();
  editor.startPlacing("frameless-glass-swing-door");
  editor.carryTo(at(0, 0));
  editor.drop();
  expect(editor.canTurn(selected(editor))).toBe(true);
  editor.turn(-1);
  expect(selected(editor).rotationY).toBeCloseTo(Math.PI / 2);
  editor.grab(selected(editor).position);
  editor.carryTo(at(0, -depth / 2 + 0.2));
  editor.turn(-1);
  editor.drop();
  expect(editor.canTurn(selected(editor))).toBe(false);
  editor.turn(-1);
  expect(selected(editor).rotationY).toBe(0);
});

test("walls and rugs are pulled at their ends and corners, up to where they still fit", () => {
  const editor = begin();
  const z = depth / 2 - 2.52;
  const wall = placedWall(editor, z);
  const { selection } = editor.state;
  expect(handlesOf(wall, catalog)).toHaveLength(2);
  const leftEnd = (one: TownLayoutObject) => one.position.x - lengthOf(one) / 2;
  editor.pull(handlesOf(wall, catalog)[1]!);
  editor.carryTo(at(leftEnd(wall) + lengthOf(wall) - 0.72, z));
  editor.carryTo(at(width + 20, z));
  editor.drop();
  const pulled = editor.pieceOf(selection!) as TownLayoutObject;
  expect(leftEnd(pulled)).toBeCloseTo(leftEnd(wall));
  expect(lengthOf(pulled)).toBeGreaterThan(0.7);
  expect(pulled.position.x + lengthOf(pulled) / 2).toBeLessThan(width / 2 + 0.05);

  const [rug] = layout.rugs;
  editor.select({ kind: "rug", id: rug!.id });
  editor.pull(handlesOf(rug!, catalog)[2]!);
  editor.carryTo(at(rug!.position.x - 50, rug!.position.z - 50));
  editor.drop();
  const least = editor.layout.rugs[0]!;
  expect([least.width, least.depth]).toEqual([layout.gridSize, layout.gridSize]);
  expect(least.position.x - least.width / 2).toBeCloseTo(rug!.position.x - rug!.width / 2);
});

test("tools stand over the whole set, and nobody loses the desk that an agent needs", () => {
  const editor = begin();
  const [desk] = townWorkstations(layout, catalog);
  editor.select({ kind: "object", id: desk!.id });
  editor.grab(desk!.position);
  expect(anchorOf(editor.state.carried!.objects, catalog)!.y).toBeGreaterThan(0.9);
  editor.cancel();
  editor.remove();
  expect(editor.state.refusal).toEqual({ code: "desk-needed" });
  const smaller = begin(3);
  smaller.select({ kind: "object", id: desk!.id });
  smaller.remove();
  expect(townWorkstations(smaller.layout, catalog)).toHaveLength(5);
  expect(smaller.state.selection).toBeNull();
});

test("without a pointer things come to stand where they belong: pictures on walls that one sees, trees outside", () => {
  const placed = (itemId: string) => {
    const editor = begin();
    const known = new Set(editor.layout.objects.map(({ id }) => id));
    editor.placeSomewhere(itemId);
    return editor.layout.objects.find(({ id }) => !known.has(id))!.position;
  };
  for (const id of ["wall-chart", "wall-television", "mirror", "wall-window"]) {
    const { x, z } = placed(id);
    expect([id, Math.min(x + width / 2, z + depth / 2) < 0.5]).toEqual([id, true]);
  }
  for (const id of ["exterior-nature-maple", "townhouse-gable", "neighbourhood-fence"]) {
    const { x, z } = placed(id);
    expect([id, Math.abs(x) > width / 2 || Math.abs(z) > depth / 2]).toEqual([id, true]);
  }
});

test("a picture finds its wall from wherever one points to it", () => {
  for (const [x, z] of [
    [4, 0],
    [3, -depth / 2 - 4],
    [-width / 2 + 1, 0],
  ] as const) {
    const editor = begin();
    editor.startPlacing("wall-chart");
    editor.carryTo(at(x, z));
    const { objects } = editor.state.carried!;
    const [chart] = objects;
    const isOnWall = Math.abs(chart!.position.z + depth / 2) < 0.3 || Math.abs(chart!.position.x + width / 2) < 0.3;
    // Where it would hang over a window, its place is the only thing that is wrong.
    const codes = editor.state.carried!.issues.map(({ code }) => code).filter((code) => code !== "physical-overlap");
    expect([codes, isOnWall]).toEqual([[], true]);
  }
});

test("a refusal belongs to its place: it doesn't follow the piece to where that can stand", () => {
  const editor = begin();
  const desk = townWorkstations(layout, catalog)[0]!;
  editor.startPlacing("plant-succulent");
  editor.carryTo(at(desk.position.x, desk.position.z));
  editor.drop();
  expect(editor.state.refusal).not.toBeNull();
  editor.carryTo(at(-width / 2 + 3.2, -depth / 2 + 1.1));
  expect(editor.state).toMatchObject({ refusal: null, carried: { issues: [] } });
});

test("a piece at the edge turns to the next side that fits", () => {
  const editor = begin();
  editor.clear();
  editor.startPlacing("sofa-three-seat");
  // As near to the wall as it can stand.
  for (let z = -depth / 2; !editor.state.carried || editor.state.carried.issues.length; z += 0.18)
    editor.carryTo(at(0, z));
  editor.drop();
  const before = selected(editor).rotationY;
  const turns = [1, 1].map(() => {
    editor.turn(1);
    return Math.round((selected(editor).rotationY - before) / (Math.PI / 2));
  });
  expect([turns.map((quarters) => Math.abs(quarters) % 4), editor.state.refusal]).toEqual([[2, 0], null]);
});

test("what stands at a wall stays at it when the office grows", () => {
  const editor = begin();
  const gap = (part: string, room: number) => {
    const { position, definitionId } = find(editor, part);
    return room / 2 + position.z - catalog.get(definitionId)!.physicalFootprint.depth / 2;
  };
  const pieces = ["bookshelf", "fridge", "coffee-counter"];
  const before = pieces.map((part) => gap(part, depth));
  editor.resizeOffice({ width: width + 2.88, depth: depth + 2.88 });
  expect(editor.state.refusal).toBeNull();
  for (const [index, part] of pieces.entries()) expect(gap(part, depth + 2.88)).toBeCloseTo(before[index]!);
});

test("what stands outside keeps its place by the road when the office grows, and what has none in a smaller one is named", () => {
  const editor = begin();
  const put = (item: string, x: number, z: number) => {
    editor.startPlacing(item);
    editor.carryTo(at(x, z));
    editor.drop();
    expect(editor.state.refusal).toBeNull();
    return editor.layout.objects.at(-1)!.id;
  };
  const placeOf = (id: string) => editor.layout.objects.find((one) => one.id === id)!.position;
  const ids = [put("nature-rock", 9, depth / 2 + 2), put("nature-rock", width / 2 + 3, -2)];
  const before = ids.map(placeOf);
  editor.resizeOffice({ width: width + 2.88, depth: depth + 2.88 });
  expect(editor.state.refusal).toBeNull();
  for (const [index, [x, z]] of [
    [0, 1.44],
    [1.44, 0],
  ].entries()) {
    expect(placeOf(ids[index]!).x - before[index]!.x).toBeCloseTo(x!);
    expect(placeOf(ids[index]!).z - before[index]!.z).toBeCloseTo(z!);
  }
  const corner = put("plant-broadleaf", 5, depth / 2 + 0.5);
  editor.resizeOffice({ width, depth });
  expect(editor.state.refusal).toEqual({ displaced: [{ kind: "object", id: corner }] });
});
