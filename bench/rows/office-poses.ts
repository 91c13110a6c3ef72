import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import { ArcRotateCamera } from "@babylonjs/core/Cameras/arcRotateCamera.js";
import { NullEngine } from "@babylonjs/core/Engines/nullEngine.js";
import { DirectionalLight } from "@babylonjs/core/Lights/directionalLight.js";
import { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { Logger } from "@babylonjs/core/Misc/logger.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import type { Scope } from "#shared/scope.ts";
import {
  LoadAssetContainerAsync,
  Scene,
  Vector3,
} from "#src/components/workspace/community/agent-office/infrastructure/scene/engine.ts";
import { Crowd } from "#src/components/workspace/community/agent-office/infrastructure/scene/people/crowd.ts";
import { officeRenderBudget } from "#src/components/workspace/community/agent-office/performance/render-budget.ts";
import { build, root } from "#tools/build.ts";
import { type Row, timeOf } from "../row.ts";

const residents = 100;
const frames = 10;
const [from, to] = ["Standing", "Coffee Sip"];
const body = "models/agent-office/humanoid-model-4.glb";
const placeOf = (index: number) => ({ x: (index % 10) * 1.1, y: 0, z: Math.floor(index / 10) * 1.1 });

function emptyScene(scope: Scope): { scene: Scene; load: (path: string) => Promise<AssetContainer> } {
  const engine = new NullEngine();
  scope.add(() => engine.dispose());
  const scene = new Scene(engine);
  scene.useRightHandedSystem = true;
  const camera = new ArcRotateCamera("camera", 0.9, 0.95, 40, new Vector3(5, 0.7, 5), scene);
  scene.activeCamera = camera;
  const load = (path: string) =>
    LoadAssetContainerAsync(new Uint8Array(readFileSync(join(root, "out/pages", path))), scene, {
      pluginExtension: ".glb",
    });
  return { scene, load };
}

/** All of them go over from one clip to another, and each picture shows them a little farther. */
async function ours(scope: Scope) {
  const { scene, load } = emptyScene(scope);
  const shadows = new ShadowGenerator(16, new DirectionalLight("sun", Vector3.Down(), scene));
  shadows.getLight().shadowEnabled = false;
  const crowd = new Crowd(scene, { load }, shadows);
  const ids = Array.from({ length: residents }, (_, index) => `agent-${index}`);
  await crowd.setFigures(new Map(ids.map((id) => [id, "humanoid-model-4"])));
  const seen = (clip: string) =>
    new Map(ids.map((id, index) => [id, { ...placeOf(index), turn: 0, clip, holds: [], distance: 5 }]));
  const conditions = { residentCount: 5, darkMode: false, cameraInteracting: false, reducedMotion: false };
  const budget = { ...officeRenderBudget({ ...conditions, hidden: false }), maxAnimatedResidents: residents };
  let seconds = 0;
  return () => {
    crowd.draw(seen(from), (seconds += 5), { budget });
    crowd.draw(seen(to), seconds, { budget });
    const frame = seen(to);
    const before = crowd.posesMixed;
    const time = timeOf(() => {
      for (let at = 1; at <= frames; at++) {
        crowd.draw(frame, seconds + at / 60, { budget });
        scene.render();
      }
    });
    if (crowd.posesMixed - before !== residents * frames) throw new Error("Not everybody has moved");
    return time;
  };
}

/** The engine's own way: each has its bones and two running clips. */
async function theirs(scope: Scope) {
  const { scene, load } = emptyScene(scope);
  const [figure, actions] = [await load(body), await load("models/agent-office/office-actions.glb")];
  for (let index = 0; index < residents; index++) {
    const { rootNodes } = figure.instantiateModelsToScene((name) => name, false);
    const nodes = new Map(rootNodes[0]!.getDescendants().map((node) => [node.name, node]));
    const { x, z } = placeOf(index);
    (rootNodes[0] as TransformNode).position.set(x, 0, z);
    for (const group of actions.animationGroups.filter(({ name }) => name === from || name === to)) {
      const own = group.clone(`${index} ${group.name}`, (node: TransformNode) => nodes.get(node.name));
      own.start(true);
      own.setWeightForAllAnimatables(0.5);
    }
  }
  return () =>
    timeOf(() => {
      for (let at = 0; at < frames; at++) scene.render();
    });
}

export default {
  name: "100 figures of the office between two clips, 10 pictures",
  unit: "ms",
  reference: "animation groups of @babylonjs/core",
  goal: { ratio: 0.1 },
  async prepare(scope) {
    await build();
    // Without a graphics card it warns of each figure's bones.
    Logger.LogLevels = Logger.ErrorLogLevel;
    return { ours: await ours(scope), reference: await theirs(scope) };
  },
} satisfies Row;
