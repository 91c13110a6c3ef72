import { expect, test } from "vitest";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1, townDefaultLayoutV2 } from "../application/default-layouts.ts";
import { townLayoutOfficeSize, type TownLayout, type TownLayoutObject } from "../domain/layout-record.ts";
import { layoutFaults } from "../dev/layout-faults.ts";
import { instantiateTownOfficeObjectItem, townOfficeCatalogItem } from "../modules/catalog-items.ts";
import type { TownOfficeObjectItem } from "../modules/furniture.ts";
import { withWorkstations } from "./capacity.ts";
import {
  applyTownLayoutCommand,
  createTownLayoutDraft,
  redoTownLayoutDraft,
  townLayoutKey,
  townWorkstations,
  undoTownLayoutDraft,
  type TownLayoutCommand,
  type TownLayoutDraft,
} from "./draft.ts";
import { officePlacementContext, validateTownPlacement } from "./placement.ts";
import { resizedOffice, townOfficeSizeLimits, townRoomOf } from "./resize.ts";

const catalog = OFFICE_FURNITURE_CATALOG;
const layout = townDefaultLayoutV1(6);
const context = officePlacementContext(townRoomOf(layout, 6), catalog);
const placed = (item: string, x: number, z: number, turn = 0): TownLayoutObject[] =>
  instantiateTownOfficeObjectItem(townOfficeCatalogItem(item) as TownOfficeObjectItem, { x, y: 0, z }, turn);

const depthOf = (one: TownLayout) => townLayoutOfficeSize(one).depth;

test("the layouts that the system gives have no faults of their own", () => {
  for (const count of [6, 30, 120])
    for (const made of [townDefaultLayoutV1(count), townDefaultLayoutV2(count)]) {
      const own = officePlacementContext(townRoomOf(made, count), catalog);
      expect({ count, id: made.id, issues: layoutFaults(made, own).slice(0, 5) }).toEqual({
        count,
        id: made.id,
        issues: [],
      });
    }
});

test("what can't stand somewhere says why", () => {
  const { width, depth } = townLayoutOfficeSize(layout);
  const [desk] = townWorkstations(layout, catalog);
  const free = { x: width / 2 - 2.2, z: depth / 2 - 4.6 };
  const cases: [string, string, number, number, string[]][] = [
    ["on free floor", "plant-broadleaf", -width / 2 + 3.2, -depth / 2 + 1.1, []],
    ["before a desk", "plant-broadleaf", desk!.position.x, desk!.position.z + 1.5, ["activity-clearance-overlap"]],
    ["in a desk", "billiards-table", desk!.position.x, desk!.position.z, ["physical-overlap"]],
    ["half outside", "sofa-three-seat", width / 2, 0, ["outside-bounds"]],
    ["in the entrance", "plant-broadleaf", 0, depth / 2 - 0.6, ["protected-zone-overlap"]],
    ["a window in the room", "wall-window", free.x, free.z, ["wall-mount-required"]],
    ["a window at its wall", "wall-window", -width / 2 + 0.05, 0, []],
    ["a door on the street", "frameless-glass-swing-door", 0, -depth / 2 - 6, ["outside-bounds"]],
  ];
  const found = cases.map(([name, item, x, z]) => {
    const turn = item === "wall-window" ? Math.PI / 2 : 0;
    const issues = validateTownPlacement(layout, placed(item, x, z, turn), context);
    return [name, [...new Set(issues.map(({ code }) => code))].slice(0, 1)];
  });
  expect(found).toEqual(cases.map(([name, , , , codes]) => [name, codes]));
});

test("two pictures hang beside or above each other, but not in one place", () => {
  const place = { z: -depthOf(layout) / 2 + 0.1, y: 1.25 };
  const chart = (id: string, x: number, y = place.y): TownLayoutObject => ({
    ...placed("wall-chart", x, place.z)[0]!,
    id,
    position: { x, y, z: place.z },
  });
  const free = { ...layout, objects: [chart("first", 0)] };
  const codes = (one: TownLayoutObject) => validateTownPlacement(free, [one], context).map(({ code }) => code);
  expect([codes(chart("second", 0.2)), codes(chart("second", 3)), codes(chart("second", 0, 2.9))]).toEqual([
    ["physical-overlap"],
    [],
    [],
  ]);
});

test("commands, undone and done again, lead through the same layouts, also over more than sixty steps", () => {
  let seed = 5;
  const draw = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  let draft: TownLayoutDraft = createTownLayoutDraft(layout);
  const past = [townLayoutKey(layout)];
  let future: string[] = [];
  const movable = layout.objects.filter(({ systemManaged }) => systemManaged !== true);
  for (let step = 0; step < 400; step++) {
    const chance = draw(10);
    if (chance < 3 && past.length > 1) {
      draft = undoTownLayoutDraft(draft);
      // Older steps than sixty are forgotten.
      if (townLayoutKey(draft.layout) !== past.at(-1)) future.unshift(past.pop()!);
    } else if (chance < 5 && future.length) {
      draft = redoTownLayoutDraft(draft);
      past.push(future.shift()!);
    } else {
      const { id: objectId } = movable[draw(movable.length)]!;
      const position = { x: draw(80) / 10 - 4, y: 0, z: draw(60) / 10 - 3 };
      const commands: TownLayoutCommand[] = [
        { type: "move-object", objectId, position, rotationY: draw(4) * (Math.PI / 2) },
        { type: "add-objects", objects: placed("plant-succulent", position.x, position.z) },
        { type: "delete-object", objectId },
      ];
      const result = applyTownLayoutCommand(draft, commands[draw(3)]!, catalog);
      if (!result.ok || result.draft === draft) continue;
      ({ draft } = result);
      past.push(townLayoutKey(draft.layout));
      future = [];
    }
    expect(townLayoutKey(draft.layout)).toBe(past.at(-1));
    expect(draft.dirty).toBe(past.at(-1) !== townLayoutKey(layout));
  }
});

test("a set moves as one, and limits are told before anything is lost", () => {
  const [desk] = townWorkstations(layout, catalog);
  const together = (from: TownLayout) => {
    const own = from.objects.filter(({ groupId }) => groupId === desk!.groupId);
    return own.map(({ position }) =>
      Math.hypot(position.x - own[0]!.position.x, position.z - own[0]!.position.z).toFixed(3),
    );
  };
  const position = { x: 1, y: desk!.position.y, z: 2 };
  const command = { type: "move-object", objectId: desk!.id, position, rotationY: 1 } as const;
  const moved = applyTownLayoutCommand(createTownLayoutDraft(layout), command, catalog);
  expect(moved.ok && together(moved.draft.layout)).toEqual(together(layout));
  let draft = createTownLayoutDraft(layout);
  let refused: string | undefined;
  for (let count = 0; count < 200 && !refused; count++) {
    const result = applyTownLayoutCommand(draft, { type: "add-objects", objects: placed("floor-lamp", 0, 0) }, catalog);
    if (result.ok) ({ draft } = result);
    else refused = result.code;
  }
  expect(refused).toBe("light-limit");
});

test("an office grows ten steps and shrinks again: what the user arranged stands where it stood", () => {
  const limits = townOfficeSizeLimits(layout);
  const options = { limits, stationCount: 6, catalog };
  const sofa = layout.objects.find(({ definitionId }) => definitionId.includes("sofa"))!;
  const own: TownLayout = {
    ...layout,
    objects: layout.objects.map((object) =>
      object === sofa ? { ...object, position: { ...object.position, x: object.position.x + 0.36 } } : object,
    ),
  };
  const large = resizedOffice(own, { width: 999, depth: 999 }, options);
  expect(townLayoutOfficeSize(large).width - townLayoutOfficeSize(own).width).toBeCloseTo(14.4);
  const room = officePlacementContext(townRoomOf(large, 6), catalog);
  expect(layoutFaults(large, room)).toEqual([]);
  const back = resizedOffice(large, { width: 0, depth: 0 }, options);
  const places = ({ objects }: TownLayout) =>
    Object.fromEntries(objects.map(({ id, position: { x, z } }) => [id, [x.toFixed(3), z.toFixed(3)]]));
  expect(places(back)).toEqual(places(own));
});

test("a team that grows gets desks without moving anything", () => {
  const limits = townOfficeSizeLimits(townDefaultLayoutV1(60));
  const grown = withWorkstations(layout, 60, limits, catalog)!;
  expect(townWorkstations(grown, catalog)).toHaveLength(60);
  const own = officePlacementContext(townRoomOf(grown, 60), catalog);
  expect(layoutFaults(grown, own).slice(0, 4)).toEqual([]);
  const before = new Map(grown.objects.map(({ id, position }) => [id, position]));
  const desks = townWorkstations(layout, catalog);
  expect(desks.map(({ id }) => before.get(id))).toEqual(desks.map(({ position }) => position));
});
