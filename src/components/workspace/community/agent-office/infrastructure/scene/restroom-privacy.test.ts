import { NullEngine } from "@babylonjs/core/Engines/nullEngine.js";
import "@babylonjs/core/Meshes/thinInstanceMesh.js";
import { Scene } from "@babylonjs/core/scene.js";
import { expect, test } from "vitest";
import { RestroomPrivacy } from "./restroom-privacy.ts";

test("nobody is seen in the restroom: blocks stand around the first two, from the floor to over their heads", () => {
  const scene = new Scene(new NullEngine());
  const privacy = new RestroomPrivacy(scene);
  const [mosaic] = scene.meshes;
  const seats = [0, 2, 4].map((x) => ({ x, y: 0.02, z: 1 }));
  privacy.cover(seats);
  const { minimumWorld: low, maximumWorld: high } = mosaic!.getBoundingInfo().boundingBox;
  expect([low.x, low.y, high.x, high.y].map((value) => Math.round(value * 10) / 10)).toEqual([-0.5, 0.1, 2.5, 1.5]);
  expect(mosaic!.isEnabled()).toBe(true);
  privacy.cover([]);
  expect(mosaic!.isEnabled()).toBe(false);
  scene.getEngine().dispose();
});
