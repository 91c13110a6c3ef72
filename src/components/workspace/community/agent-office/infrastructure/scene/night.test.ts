import { NullEngine } from "@babylonjs/core/Engines/nullEngine.js";
import { Scene } from "@babylonjs/core/scene.js";
import { expect, test } from "vitest";
import { townDefaultLayoutV1, OFFICE_FURNITURE_CATALOG } from "../../application/default-layouts.ts";
import { projectTownLayout } from "../../application/projection.ts";
import { townRoomOf } from "../../editing/resize.ts";
import { createRoomLights } from "./night.ts";
import { lightsOver, planWorld } from "./plan/world.ts";

test("a lamp and a table that somebody carries take their lights along, and no others", () => {
  const scene = new Scene(new NullEngine());
  const layout = townDefaultLayoutV1(6);
  const room = townRoomOf(layout, 6);
  const world = projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room });
  const lights = createRoomLights(scene, planWorld(world));
  lights.set({ night: 1, isDark: true, budget: 4 });
  const places = () => new Map(scene.lights.map((light) => [light.name.split("-")[3], light.getAbsolutePosition().x]));
  const [before, meshes] = [places(), scene.meshes.length];
  const moved = world.spatialObjects.map((object) => {
    const isCarried = object.kind === "lounge-lamp" || object.kind === "meeting-table";
    const [x, y, z] = object.position;
    return isCarried ? { ...object, position: [x + 2, y, z] as const } : object;
  });
  lights.move(lightsOver(room, moved));
  const ways = [...places()].map(([name, x]) => `${name} ${(x - before.get(name)!).toFixed(2)}`);
  expect(ways.filter((way) => !way.endsWith(" 0.00")).toSorted()).toEqual(["fixture 2.00", "meeting 2.00"]);
  expect(scene.meshes.length).toBe(meshes);

  // By day fewer of them shine, with the shaders of the night: nobody waits for others at dusk.
  const all = scene.lights.length;
  lights.set({ night: 0, isDark: false, budget: 2 });
  expect([scene.lights.length, scene.lights.filter(({ intensity }) => intensity > 0).length]).toEqual([all, 2]);
  lights.dispose();
  expect(scene.lights).toEqual([]);
  scene.getEngine().dispose();
});
