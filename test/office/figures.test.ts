import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AnimationGroup } from "@babylonjs/core/Animations/animationGroup.js";
import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import { NullEngine } from "@babylonjs/core/Engines/nullEngine.js";
import { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { DirectionalLight } from "@babylonjs/core/Lights/directionalLight.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { TOWN_OFFICE_ACTIONS } from "#src/components/workspace/community/agent-office/activities/actions.ts";
import {
  LoadAssetContainerAsync,
  Mesh,
  Scene,
  Vector3,
} from "#src/components/workspace/community/agent-office/infrastructure/scene/engine.ts";
import {
  bonesOf,
  sampledClip,
} from "#src/components/workspace/community/agent-office/infrastructure/scene/people/clips.ts";
import { Crowd } from "#src/components/workspace/community/agent-office/infrastructure/scene/people/crowd.ts";
import { PoseMixer } from "#src/components/workspace/community/agent-office/infrastructure/scene/people/poses.ts";
import {
  newlyPosed,
  Posing,
} from "#src/components/workspace/community/agent-office/infrastructure/scene/people/posing.ts";
import { officeRenderBudget } from "#src/components/workspace/community/agent-office/performance/render-budget.ts";
import { until } from "#test/support/until.ts";
import { build, root } from "#tools/build.ts";

const folder = join(root, "out/pages/models/agent-office");
const fileOf = (name: string) => new Uint8Array(readFileSync(join(folder, `${name}.glb`)));
function sceneForTest(): Scene {
  const engine = new NullEngine();
  const scene = new Scene(engine);
  scene.useRightHandedSystem = true;
  onTestFinished(() => engine.dispose());
  return scene;
}
const load = (scene: Scene, bytes: Uint8Array) => LoadAssetContainerAsync(bytes, scene, { pluginExtension: ".glb" });
beforeAll(() => build());

/** One figure that the engine itself moves, and ours beside it. */
async function besideEngine() {
  const scene = sceneForTest();
  const [body, actions] = [await load(scene, fileOf("humanoid-model-1")), await load(scene, fileOf("office-actions"))];
  body.addAllToScene();
  const nodes = new Map(body.transformNodes.map((node) => [node.name, node]));
  const groups = actions.animationGroups.map((group) =>
    group.clone(group.name, (node: TransformNode) => nodes.get(node.name)),
  );
  const mixer = new PoseMixer(bonesOf(body));
  const clips = new Map(
    groups.map((group) => [group.name, mixer.withSoles(sampledClip(group.name, group, mixer.bones))]),
  );
  return { scene, body, groups, mixer, clips };
}
const skinOf = (scene: Scene, { skeletons, meshes }: AssetContainer): Float32Array => {
  scene.incrementRenderId();
  const [skeleton] = skeletons;
  skeleton!.prepare(true);
  return skeleton!.getTransformMatrices(meshes.find((mesh) => mesh.skeleton)!);
};
const freeze = (group: AnimationGroup, frame: number, weight?: number) => {
  group.start(false, 1);
  if (weight !== undefined) group.setWeightForAllAnimatables(weight);
  group.goToFrame(frame, weight !== undefined);
  group.pause();
};

test("each clip moves a figure's skin as the engine itself does; between two nothing is far off", async () => {
  const { scene, body, groups, mixer, clips } = await besideEngine();
  const mesh = body.meshes.find((one) => one.skeleton)!;
  const points = mesh.getVerticesData("position")!;
  const [bones, shares] = [mesh.getVerticesData("matricesIndices")!, mesh.getVerticesData("matricesWeights")!];
  /** The farthest that a point of the skin lies from where the engine has it, in metres. */
  const apart = (ours: ArrayLike<number>, theirs: ArrayLike<number>) => {
    let most = 0;
    for (let vertex = 0; vertex < points.length / 3; vertex += 7) {
      const off = [0, 0, 0];
      for (let pull = 0; pull < 4; pull++) {
        const [bone, share] = [bones[vertex * 4 + pull]! * 16, shares[vertex * 4 + pull]!];
        if (share)
          for (let axis = 0; axis < 3; axis++) {
            const at = (skin: ArrayLike<number>) =>
              skin[bone + 12 + axis]! +
              [0, 1, 2].reduce((sum, from) => sum + points[vertex * 3 + from]! * skin[bone + from * 4 + axis]!, 0);
            off[axis]! += share * (at(ours) - at(theirs));
          }
      }
      most = Math.max(most, Math.hypot(...off));
    }
    return most * scale;
  };
  const scale = Vector3.TransformNormal(Vector3.Up(), mesh.computeWorldMatrix(true)).length();
  const ours = new Float32Array(mixer.bones.length * 16);
  const wrong: unknown[] = [];
  for (const [index, group] of groups.entries()) {
    const clip = clips.get(group.name)!;
    for (const frame of [0, Math.floor(clip.frames / 3), Math.floor(clip.frames * 0.7)]) {
      freeze(group, group.from + ((group.to - group.from) * frame) / clip.frames);
      mixer.write(clip, frame, clip, frame, 0, ours, 0);
      const off = apart(ours, skinOf(scene, body));
      if (off > 0.001) wrong.push([group.name, frame, off]);
    }
    group.stop();
    // From one to the next, half way.
    const next = groups[(index + 1) % groups.length]!;
    const other = { ...clips.get(next.name)! };
    // The engine lets feet sink into the floor; ours don't.
    delete other.soles;
    freeze(group, group.from, 0.5);
    freeze(next, next.from, 0.5);
    scene.animate();
    mixer.write(clip, 0, other, 0, 0.5, ours, 0);
    const off = apart(ours, skinOf(scene, body));
    if (off > 0.06) wrong.push([group.name, next.name, off]);
    group.stop();
    next.stop();
  }
  expect(wrong).toEqual([]);
});

test("whatever follows whatever, no joint jumps and no foot sinks into the floor", async () => {
  const { mixer, clips, groups } = await besideEngine();
  const posing = new Posing(mixer, 1, (name) => clips.get(name));
  const places = () => mixer.bones.map((_, index) => mixer.boneAt(index));
  const farthest = (from: ReturnType<typeof places>, to: ReturnType<typeof places>) =>
    Math.max(...to.map((place, index) => Math.hypot(...place.map((value, axis) => value - from[index]![axis]!))));
  const figure = newlyPosed(0, "Standing");
  const step = 1 / 30;
  let seconds = 0;
  const pose = () => {
    posing.pose(figure, (seconds += step));
    return places();
  };
  // How far the liveliest clip moves a joint from one picture to the next.
  let most = 0;
  for (const { name } of groups) {
    posing.change(figure, { clip: name }, undefined);
    let last = pose();
    for (let frame = 0; frame < clips.get(name)!.frames; frame++) {
      const next = pose();
      most = Math.max(most, farthest(last, next));
      last = next;
    }
  }
  const faults: unknown[] = [];
  const toes = mixer.bones.flatMap(({ name }, index) => (name.endsWith("ToeBase") ? [index] : []));
  for (const { name: from } of groups)
    for (const { name: to } of groups) {
      posing.change(figure, { clip: from }, undefined);
      let last = pose();
      posing.change(figure, { clip: to }, seconds + step);
      for (let frame = 0; frame < 30; frame++) {
        // In the middle of the change something else begins.
        if (frame === 5) posing.change(figure, { clip: "Coffee Sip" }, seconds + step);
        const next = pose();
        const jump = farthest(last, next);
        const lowest = Math.min(...toes.map((toe) => next[toe]![1]));
        if (jump > most * 1.05 || lowest < 1) faults.push([from, to, frame, jump, lowest]);
        last = next;
      }
    }
  expect(faults.slice(0, 12)).toEqual([]);
});

test("where frames are rare nobody sits in the air: a figure is seen as it is at that moment", async () => {
  const { mixer, clips } = await besideEngine();
  const posing = new Posing(mixer, 1, (name) => clips.get(name));
  const heightOf = (joint: string) => mixer.boneAt(mixer.bones.findIndex(({ name }) => name === joint))[1];
  const figure = newlyPosed(0, "Sitting Idle");
  posing.pose(figure, 1);
  const sitting = heightOf("Hips") - heightOf("LeftFoot");
  posing.change(figure, { clip: "Standing" }, 5);
  posing.pose(figure, 5);
  expect(heightOf("Hips") - heightOf("LeftFoot")).toBeGreaterThan(sitting * 1.5);
});

const conditions = { residentCount: 120, darkMode: false, cameraInteracting: false, reducedMotion: false };
const watched = officeRenderBudget({ ...conditions, hidden: false });

/** A crowd whose files come as a test wants it. */
async function crowdWith(answer: (name: string) => Promise<Uint8Array | undefined>) {
  const scene = sceneForTest();
  const assets = {
    load: async (path: string) => {
      const name = path.replace("models/agent-office/", "").replace(".glb", "");
      const bytes = await answer(name);
      return bytes && load(scene, bytes).catch(() => undefined);
    },
  };
  const shadows = new ShadowGenerator(16, new DirectionalLight("sun", Vector3.Down(), scene));
  const told: Record<string, readonly string[]>[] = [];
  const crowd = new Crowd(scene, assets, shadows, (abilities) => told.push(Object.fromEntries(abilities)));
  return { scene, crowd, told };
}

test("who can't have the own figure gets the next one, at last the plain body, and is offered what that can do", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => void vi.restoreAllMocks());
  const late = Promise.withResolvers<void>();
  const { scene, crowd, told } = await crowdWith(async (name) => {
    if (name === "humanoid-model-1") return undefined;
    if (name === "humanoid-model-2") return fileOf(name).subarray(0, 9000);
    // A file of bones without a body.
    if (name === "modular-suit") return fileOf("cat");
    if (name === "modular-casual") await late.promise;
    return fileOf(name);
  });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const wanted = { a: "humanoid-model-1", b: "humanoid-model-2", c: "modular-suit", d: "modular-casual", e: "unheard" };
  const ready = crowd.setFigures(new Map(Object.entries(wanted)));
  await until(() => Object.keys(told.at(-1) ?? {}).length === 4);
  await vi.advanceTimersByTimeAsync(9000);
  await ready;
  const frames = new Map(
    Object.keys(wanted).map((id, x) => [id, { x, y: 0, z: 0, turn: 0, clip: "Standing", distance: 0 }]),
  );
  const worn = () => {
    crowd.draw(frames, 1, { budget: watched });
    return scene.meshes.flatMap((mesh) => {
      const { thinInstanceCount: count } = mesh as unknown as { thinInstanceCount: number };
      const name = mesh.parent?.parent?.name ?? mesh.name;
      return count && mesh.isEnabled() ? [`${name} ${count}`] : [];
    });
  };
  const before = worn();
  late.resolve();
  await until(() => String(worn()) !== String(before));
  expect({ before, after: worn() }).toMatchInlineSnapshot(`
    {
      "after": [
        "humanoid-model-4 2",
        "humanoid-model-5 1",
        "humanoid-model-3 1",
        "modular-casual 1",
      ],
      "before": [
        "humanoid-model-4 2",
        "humanoid-model-5 1",
        "humanoid-model-3 1",
        "modular-casual2 1",
      ],
    }
  `);
  const everything = TOWN_OFFICE_ACTIONS.map(({ id }) => id);
  expect(told.at(-1)).toEqual(Object.fromEntries(Object.keys(wanted).map((id) => [id, everything])));
});

test("without any figure, and without clips, everybody is a plain body that can do nothing", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => void vi.restoreAllMocks());
  for (const missing of [/humanoid|modular-s/, /office-actions/]) {
    const { scene, crowd, told } = await crowdWith(async (name) => (missing.test(name) ? undefined : fileOf(name)));
    await crowd.setFigures(new Map([["a", "modular-suit"]]));
    crowd.draw(new Map([["a", { x: 0, y: 0, z: 0, turn: 0, clip: "Standing", distance: 0 }]]), 1, { budget: watched });
    expect([told.at(-1), scene.getMeshByName("plain-body")?.isEnabled()]).toEqual([{ a: [] }, true]);
  }
});

test("of 120 the near ones move most often, far ones seldom, and a hidden page costs no pose", async () => {
  const { scene, crowd } = await crowdWith(async (name) => fileOf(name));
  const ids = Array.from({ length: 120 }, (_, index) => `agent-${index}`);
  await crowd.setFigures(new Map(ids.map((id, index) => [id, index % 2 ? "modular-suit" : "humanoid-model-4"])));
  const frames = (clip: string) =>
    new Map(ids.map((id, index) => [id, { x: index, y: 0, z: 0, turn: 0, clip, distance: index < 10 ? 5 : 70 }]));
  const tenSeconds = (clip: string, hidden: boolean, from: number) => {
    const budget = officeRenderBudget({ ...conditions, hidden });
    const before = crowd.posesMixed;
    for (let frame = 0; frame < 300; frame++) crowd.draw(frames(clip), from + frame / 30, { budget });
    return crowd.posesMixed - before;
  };
  tenSeconds("Standing", false, 0);
  const seen = tenSeconds("Standing", false, 10);
  // 10 near ones 18 times a second at most, 38 far ones twice; the rest holds its pose.
  expect(seen).toBeGreaterThan(10 * 140 + 38 * 18);
  expect(seen).toBeLessThanOrEqual(10 * 181 + 38 * 21);
  expect(tenSeconds("Coffee Sip", true, 20)).toBe(0);
  const bodies = scene.meshes.filter((mesh) => mesh.skeleton && mesh.isEnabled());
  expect(bodies.map((mesh) => (mesh as unknown as { thinInstanceCount: number }).thinInstanceCount)).toEqual([60, 60]);
});

test("in the hands is what belongs to the clip, there it is held, and afterwards nothing", async () => {
  const { scene, crowd } = await crowdWith(async (name) => fileOf(name));
  await crowd.setFigures(new Map([["a", "humanoid-model-4"]]));
  let seconds = 0;
  const held = (clip: string) => {
    const frame = { x: 3, y: 0, z: 5, turn: 1, clip, distance: 0 };
    // Until the change is over.
    for (let step = 0; step < 60; step++) crowd.draw(new Map([["a", frame]]), (seconds += 1 / 30), { budget: watched });
    return scene.meshes.flatMap((mesh) => {
      if (!(mesh instanceof Mesh) || !mesh.name.startsWith("held ") || !mesh.isEnabled()) return [];
      const [matrix] = mesh.thinInstanceGetWorldMatrices();
      const { x, y, z } = matrix!.getTranslation();
      // Nobody's arms are longer.
      return [`${mesh.name.slice(5)}${Math.hypot(x - 3, z - 5) < 0.75 && y < 2.2 ? "" : " is lost"}`];
    });
  };
  const clips = [
    "Coffee Sip",
    "Walking",
    "Eating Rice",
    "Cue Resting",
    "Billiards Shot",
    "Barbell Lift",
    "Desk Typing",
  ];
  expect(Object.fromEntries(clips.map((clip) => [clip, held(clip)]))).toEqual({
    "Coffee Sip": ["cup"],
    Walking: [],
    "Eating Rice": ["bowl", "chopsticks"],
    "Cue Resting": ["cue"],
    "Billiards Shot": ["cue"],
    "Barbell Lift": ["barbell"],
    "Desk Typing": [],
  });
});
