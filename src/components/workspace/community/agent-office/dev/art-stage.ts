import "@babylonjs/core/Animations/animatable.js";
import { ArcRotateCamera } from "@babylonjs/core/Cameras/arcRotateCamera.js";
import { Engine } from "@babylonjs/core/Engines/engine.js";
// Without this there is no soft light from all sides, and nothing says so.
import "@babylonjs/core/Materials/Textures/baseTexture.polynomial.js";
import { LoadAssetContainerAsync } from "@babylonjs/core/Loading/sceneLoader.js";
import type { PBRMaterial } from "@babylonjs/core/Materials/PBR/pbrMaterial.js";
import { Vector3 } from "@babylonjs/core/Maths/math.vector.js";
import { CreateGround } from "@babylonjs/core/Meshes/Builders/groundBuilder.js";
import { Scene } from "@babylonjs/core/scene.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import "@babylonjs/loaders/glTF/glTFFileLoader.js";
import "@babylonjs/loaders/glTF/2.0/glTFLoader.js";
import { officeTimeOfDayFromHour } from "../domain/time-of-day.ts";
import { illustrate } from "../infrastructure/look/ink.ts";
import { createTownLight, linear, look } from "../infrastructure/look/light.ts";

export interface ArtStage {
  clips: Promise<string[]>;
  play: (clip: string) => Promise<void>;
  end: () => void;
}

/** Stands models in rows on a lit floor, each with as much room as it needs. */
export function showArt(
  canvas: HTMLCanvasElement,
  { models, hour, address }: { models: readonly string[]; hour: number; address: (path: string) => string },
): ArtStage {
  const engine = new Engine(canvas, true);
  const scene = new Scene(engine);
  scene.useRightHandedSystem = true;
  const light = createTownLight(scene, 60);
  light.set(hour);
  const { shadows } = light;
  const isDark = officeTimeOfDayFromHour(hour).darkMode;
  // Rows can be long, and nothing here lies behind a town.
  scene.fogMode = Scene.FOGMODE_NONE;
  const camera = new ArcRotateCamera("camera", 0, 1, 60, Vector3.Zero(), scene);
  camera.setPosition(new Vector3(13.6, 24.8, 28.3).normalize().scale(60));
  camera.attachControl(canvas, true);
  Object.assign(camera, { lowerRadiusLimit: 4, upperRadiusLimit: 160, fov: 0.22, wheelDeltaPercentage: 0.02 });

  const load = (path: string) => LoadAssetContainerAsync(address(path), scene);
  const figures: Map<string, TransformNode>[] = [];
  const stand = async () => {
    const all = await Promise.all(models.map(load));
    let [x, z, deep] = [0, 0, 0];
    const widest = Math.sqrt(all.length) * 2.4 * Math.max(1, ...all.map((one) => sizeOf(one.meshes).x * 0.45));
    for (const container of all) {
      container.addAllToScene();
      const root = container.rootNodes[0] as TransformNode;
      const size = sizeOf(container.meshes);
      if (x + size.x > widest) [x, z, deep] = [0, z + deep + 0.8, 0];
      root.position.set(x + size.x / 2 - widest / 2, 0, z + size.z / 2);
      x += size.x + 0.7;
      deep = Math.max(deep, size.z);
      figures.push(new Map(root.getChildTransformNodes().map((node) => [node.name, node])));
      for (const material of container.materials as PBRMaterial[]) {
        Object.assign(material, { environmentIntensity: 0.42, maxSimultaneousLights: 7 });
        illustrate(material);
        if (!/^light|lamp-light/.test(material.name)) continue;
        material.emissiveColor = linear("#FFD9A0");
        material.emissiveIntensity = isDark ? look.lamps : 0;
      }
      for (const mesh of container.meshes) {
        shadows.addShadowCaster(mesh, false);
        mesh.receiveShadows = true;
        mesh.alwaysSelectAsActiveMesh = true;
      }
    }
    camera.target.set(0, 0.5, (z + deep) / 2);
    camera.radius = Math.max(14, widest * 3.4);
    const ground = CreateGround("ground", { width: 400, height: 400 }, scene);
    const paper = new StandardMaterial("ground", scene);
    paper.diffuseColor = linear("#EAE7DF");
    paper.specularColor.set(0, 0, 0);
    paper.emissiveColor = paper.diffuseColor.scale(isDark ? 0.06 : 0.4);
    ground.material = paper;
    ground.receiveShadows = true;
    return all;
  };
  const standing = stand();
  const hasPeople = models.some((path) => /humanoid|modular/.test(path));
  const moves = hasPeople
    ? Promise.all(["office-actions", "modular-extra-animations"].map(load)).then((all) =>
        all.flatMap((one) => one.animationGroups),
      )
    : Promise.resolve([]);
  engine.runRenderLoop(() => scene.render());
  const resize = () => engine.resize();
  window.addEventListener("resize", resize);
  return {
    clips: Promise.all([standing, moves]).then(([all, groups]) => [
      ...new Set([...groups, ...all.flatMap((one) => one.animationGroups)].map(({ name }) => name)),
    ]),
    async play(clip) {
      const [all, groups] = await Promise.all([standing, moves]);
      if (scene.isDisposed) return;
      scene.stopAllAnimations();
      for (const group of all.flatMap((one) => one.animationGroups)) if (group.name === clip) group.start(true);
      const source = groups.find(({ name }) => name === clip);
      if (!source) return;
      for (const [index, bones] of figures.entries()) {
        const own = source.clone(`${clip} ${index}`, (bone: TransformNode) => bones.get(bone.name));
        own.start(true);
        // So that they don't all breathe at once.
        own.goToFrame(own.from + ((index * 0.37) % 1) * (own.to - own.from), true);
      }
    },
    end() {
      window.removeEventListener("resize", resize);
      scene.dispose();
      engine.dispose();
    },
  };
}

function sizeOf(
  meshes: readonly {
    getBoundingInfo: () => { boundingBox: { minimumWorld: Vector3; maximumWorld: Vector3 } };
    computeWorldMatrix: (isForced: boolean) => unknown;
  }[],
): Vector3 {
  const [low, high] = [new Vector3(Infinity, Infinity, Infinity), new Vector3(-Infinity, -Infinity, -Infinity)];
  for (const mesh of meshes) {
    mesh.computeWorldMatrix(true);
    const { minimumWorld, maximumWorld } = mesh.getBoundingInfo().boundingBox;
    if (minimumWorld.x > maximumWorld.x) continue;
    low.minimizeInPlace(minimumWorld);
    high.maximizeInPlace(maximumWorld);
  }
  return high.subtract(low);
}
