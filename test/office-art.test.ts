import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import "@babylonjs/core/Animations/animatable.js";
import { NullEngine } from "@babylonjs/core/Engines/nullEngine.js";
import { LoadAssetContainerAsync } from "@babylonjs/core/Loading/sceneLoader.js";
import { Logger } from "@babylonjs/core/Misc/logger.js";
import { Scene } from "@babylonjs/core/scene.js";
import "@babylonjs/loaders/glTF/glTFFileLoader.js";
import "@babylonjs/loaders/glTF/2.0/glTFLoader.js";
import { expect, onTestFinished, test } from "vitest";
import { officeModelSizes } from "#src/components/workspace/community/agent-office/domain/model-sizes.ts";
import { build, root } from "#tools/build.ts";

const pages = join(root, "out/pages");
type Listed = { assets: { path: string; bytes: number }[] };

test("the 3D engine takes every model as the office reckons with it", async () => {
  await build();
  const { assets } = JSON.parse(readFileSync(join(pages, "office-assets.json"), "utf8")) as Listed;
  expect(assets.filter(({ path, bytes }) => statSync(join(pages, path)).size !== bytes || !bytes)).toEqual([]);
  expect(assets.reduce((sum, { bytes }) => sum + bytes, 0)).toBeLessThan(12 * 2 ** 20);

  const engine = new NullEngine();
  const scene = new Scene(engine);
  scene.useRightHandedSystem = true;
  onTestFinished(() => engine.dispose());
  const complaints: string[] = [];
  Logger.OnNewCacheEntry = (entry) => complaints.push(entry);
  Logger.LogLevels = Logger.WarningLogLevel | Logger.ErrorLogLevel;
  const load = (path: string) =>
    LoadAssetContainerAsync(new Uint8Array(readFileSync(join(pages, path))), scene, { pluginExtension: ".glb" });

  const wrong: unknown[] = [];
  for (const { path } of assets.filter((asset) => asset.path.endsWith("glb"))) {
    const model = path.replace("models/agent-office/", "").replace(".glb", "");
    const { meshes, skeletons, animationGroups, materials } = await load(path);
    const solid = meshes.filter((mesh) => mesh.getTotalVertices());
    const size = officeModelSizes[model as keyof typeof officeModelSizes];
    if (size) {
      const ends = solid.map((mesh) => {
        mesh.computeWorldMatrix(true);
        return mesh.getBoundingInfo().boundingBox;
      });
      const reach = (axis: "x" | "y" | "z") =>
        Math.max(...ends.map((box) => box.maximumWorld[axis])) - Math.min(...ends.map((box) => box.minimumWorld[axis]));
      const real = (["x", "y", "z"] as const).map(reach);
      if (real.some((value, axis) => Math.abs(value / size[axis]! - 1) > 0.01)) wrong.push([model, real]);
    } else if (/humanoid|modular-(?!extra)|zombie/.test(model)) {
      const bones = skeletons[0]?.bones.map(({ name }) => name) ?? [];
      if (bones.length !== 52 || materials.length !== 1 || !bones.includes("LeftHandPinky3"))
        wrong.push([model, bones, materials.length]);
    } else if (!animationGroups.length) wrong.push([model, "has no clips"]);
    // A word such as "leg" would make the scene take wood for something else.
    const misleading = materials.filter(({ name }) => /leg|oak|seat|iron/.test(name));
    const triangles = solid.reduce((sum, mesh) => sum + mesh.getTotalIndices() / 3, 0);
    if (misleading.length || triangles > 8000) wrong.push([model, misleading.map(({ name }) => name), triangles]);
  }
  expect(wrong).toEqual([]);
  expect(complaints).toEqual([]);
});

test("each piece of the catalogue has its picture", () => {
  const pictures = readdirSync(join(pages, "images/agent-office/catalog"));
  expect(pictures).toHaveLength(99);
  expect(pictures).toEqual(expect.arrayContaining(["coffee-kiosk.webp", "unavailable.svg", "workstation-set.svg"]));
});
