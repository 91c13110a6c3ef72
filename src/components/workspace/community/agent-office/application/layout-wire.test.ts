import { expect, test } from "vitest";
import type { TownLayout } from "../domain/layout-record.ts";
import { OFFICE_FURNITURE_CATALOG as catalog, townDefaultLayoutV1, townSystemObjects } from "./default-layouts.ts";
import {
  isOfficeLayout,
  isOfficeLayoutPayload,
  migrateRetiredTownObjects,
  townLayoutCloudPayload,
  townLayoutFromCloud,
  type AgentOfficeLayout,
} from "./layout-wire.ts";

const stations = 6;
const office = townDefaultLayoutV1(stations);
const authored = (bounds: TownLayout["bounds"]) => townSystemObjects(bounds, stations);
const record = (layout: TownLayout): AgentOfficeLayout => ({
  id: layout.id,
  name: layout.name,
  is_system: true,
  is_default: true,
  deletable: false,
  editable: true,
  schema_version: 1,
  payload: JSON.parse(JSON.stringify(townLayoutCloudPayload(layout, catalog, authored(layout.bounds)))),
  revision: layout.revision,
  created_at: "2026-12-31",
  updated_at: "2026-12-31",
});
const back = (layout: TownLayout): TownLayout =>
  townLayoutFromCloud(record(layout), {
    ownerId: null,
    bounds: { minX: -1, maxX: 1, minZ: -1, maxZ: 1 },
    gridSize: 1,
    authoredSystemObjects: authored,
  });
/** In any order, as the town is put back before the furniture. */
const contentOf = ({ objects, rugs, bounds, gridSize }: TownLayout) => ({
  objects: objects.toSorted((one, other) => (one.id < other.id ? -1 : 1)),
  rugs,
  bounds,
  gridSize,
});

const without = (...ids: string[]): TownLayout => ({
  ...office,
  objects: office.objects.filter(({ id }) => !ids.includes(id)),
});
test.each([
  ["as it was built", office],
  [
    "with a street lamp moved",
    {
      ...office,
      objects: office.objects.map((object) =>
        object.id === "street-light-front-0" ? { ...object, rotationY: 0.3 } : object,
      ),
    },
  ],
  ["without a tree", without("rear-maple-0")],
])("an office %s goes to the cloud and comes back the same", (_name, layout) => {
  expect(isOfficeLayout(record(layout))).toBe(true);
  expect(contentOf(back(layout))).toEqual(contentOf(layout));
});

test("an old layout, which knew only its furniture, gets its walls and its street", () => {
  const old = { ...office, objects: office.objects.filter(({ systemManaged }) => !systemManaged) };
  expect(contentOf(back(old))).toEqual(contentOf(office));
});

test("damaged records are told apart, and none throws", () => {
  const { payload } = record(office);
  const [first, ...rest] = payload.objects;
  const root = payload.objects.find(({ group_root }) => group_root)!;
  const sound = (changes: object) => isOfficeLayoutPayload({ ...payload, ...changes });
  expect([
    sound({}),
    sound({ bounds: { min_x: 0, max_x: 256, min_z: 0, max_z: 256 }, grid_size: 4 }),
    sound({ bounds: { min_x: -90, max_x: 90, min_z: -90, max_z: 90 } }),
    sound({ grid_size: 0.05, bounds: { min_x: -5, max_x: 5, min_z: -5, max_z: 5 } }),
  ]).toEqual([true, true, true, true]);
  const damaged: object[] = [
    { schema_version: 2 },
    { objects: null },
    { objects: [{ ...first, position: { x: 257, y: 0, z: 0 } }, ...rest] },
    { objects: [{ ...first, rotation_y: Number.NaN }, ...rest] },
    { objects: [{ ...first, scale: { x: 0, y: 1, z: 1 } }, ...rest] },
    { objects: [first, first, ...rest] },
    { objects: payload.objects.map((object) => (object === root ? { ...object, group_root: false } : object)) },
    { bounds: { min_x: -1, max_x: 256, min_z: 0, max_z: 10 } },
    { bounds: { min_x: 0, max_x: 256, min_z: 0, max_z: 256 } },
    { grid_size: 0.049 },
    { lights: [{ id: "light:nobody", object_id: "nobody" }] },
    { rugs: [{ ...payload.rugs[0], size: null }] },
  ];
  expect(damaged.map(sound)).toEqual(damaged.map(() => false));
  expect([null, 7, "x", [], {}, office].some(isOfficeLayout)).toBe(false);
});

test("what earlier versions wrote is brought up to date, once", () => {
  const old: TownLayout = {
    ...office,
    objects: [
      { id: "entry-walkway", definitionId: "legacy:entry-walkway", position: { x: 0, y: 0, z: 0 }, rotationY: 0 },
      {
        id: "shelf",
        definitionId: "catalog:bookshelf-tall",
        position: { x: 0, y: 0, z: 0 },
        rotationY: 0,
        locked: true,
      },
      {
        id: "restroom-back",
        definitionId: "legacy:restroom-back",
        position: { x: 0, y: 0, z: 0 },
        rotationY: 0,
        locked: true,
      },
      { id: "restroom-mirror", definitionId: "catalog:mirror", position: { x: 0, y: 1.1, z: 0 }, rotationY: 0 },
    ],
  };
  const { layout, changed } = migrateRetiredTownObjects(old);
  expect(changed).toBe(true);
  expect(layout.objects.map(({ position: _at, rotationY: _turned, ...object }) => object)).toEqual([
    { id: "shelf", definitionId: "catalog:detective-bookshelf" },
    { id: "restroom-back", definitionId: "legacy:restroom-back", systemManaged: true },
    { id: "restroom-mirror", definitionId: "catalog:mirror" },
  ]);
  const mirrorOf = ({ objects }: TownLayout) => objects.find(({ id }) => id === "restroom-mirror")!.position.y;
  expect(mirrorOf(layout)).toBe(mirrorOf(office));
  expect(migrateRetiredTownObjects(layout)).toEqual({ layout, changed: false });
});
