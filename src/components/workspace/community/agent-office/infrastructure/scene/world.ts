import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { illustrate } from "../look/ink.ts";
import { linear, look } from "../look/light.ts";
import type { SceneAssets } from "./assets.ts";
import { instancedCopies } from "./copies.ts";
import { Matrix, Mesh, PBRMaterial, Quaternion, Vector3, VertexData, type Scene } from "./engine.ts";
import { createNightLights } from "./night.ts";
import { WorkstationScreens } from "./screens/screens.ts";
import type { SolidMesh } from "./plan/solids.ts";
import type { ModelPlacement, WorldPlan } from "./plan/world.ts";

/** What stands still in the scene: ground, walls and furniture, however many pieces, in a few strokes. */
export interface StandingWorld {
  /** The models have come, or never will. */
  ready: Promise<void>;
  screens: WorkstationScreens;
  /** From 0 by day to 1 at night. */
  setNight(blend: number): void;
  dispose(): void;
}

const tune = (material: PBRMaterial) => {
  Object.assign(material, { environmentIntensity: 0.42, maxSimultaneousLights: 7 });
  // Leaves and blades look up on both sides; turned over, half of them would be black.
  if (material.name.startsWith("green")) material.twoSidedLighting = false;
  illustrate(material);
};

function paintedMesh(scene: Scene, name: string, solid: SolidMesh, roughness: number): Mesh {
  const mesh = new Mesh(name, scene);
  Object.assign(new VertexData(), solid).applyToMesh(mesh);
  const material = new PBRMaterial(name, scene);
  Object.assign(material, { metallic: 0, roughness, backFaceCulling: false });
  tune(material);
  Object.assign(mesh, { material, receiveShadows: true, alwaysSelectAsActiveMesh: true, isPickable: false });
  mesh.freezeWorldMatrix();
  return mesh;
}

const matrices = (placements: readonly ModelPlacement[]): Float32Array => {
  const all = new Float32Array(placements.length * 16);
  for (const [index, { x, y, z, rotationY, scale }] of placements.entries())
    Matrix.Compose(
      new Vector3(...(scale as [number, number, number])),
      Quaternion.RotationAxis(Vector3.Up(), rotationY),
      new Vector3(x, y, z),
    ).copyToArray(all, index * 16);
  return all;
};

/** Lamps and lit windows. */
const shinesAtNight = ({ name }: { name: string }) => /^light|lamp-light/.test(name);

export function buildWorld(
  scene: Scene,
  assets: SceneAssets,
  shadows: ShadowGenerator,
  plan: WorldPlan,
): StandingWorld {
  const ground = paintedMesh(scene, "town-ground", plan.ground, 0.95);
  const drawn = paintedMesh(scene, "town-drawn", plan.drawn, 0.8);
  shadows.addShadowCaster(drawn, false);
  const lit = paintedMesh(scene, "town-lit", plan.lit, 0.6);
  const meshes: Mesh[] = [ground, drawn, lit];
  const night = createNightLights(scene, plan);
  const screens = new WorkstationScreens(scene, plan.screens);
  const lamps: PBRMaterial[] = [];
  let [isDisposed, dark] = [false, 0];
  const shine = (material: PBRMaterial) => {
    material.emissiveColor = linear("#FFD9A0");
    material.emissiveIntensity = dark * look.lamps;
  };
  const litMaterial = lit.material as PBRMaterial;
  litMaterial.emissiveColor = linear("#FFF1DC");

  const stand = async ([path, placements]: [string, readonly ModelPlacement[]]) => {
    const container = await assets.load(path);
    if (!container || isDisposed) return;
    const copies = instancedCopies(
      container,
      assets,
      { name: `town ${path}`, matrices: matrices(placements), isStatic: true },
      tune,
    );
    for (const mesh of copies) {
      const material = mesh.material as PBRMaterial;
      if (shinesAtNight(material) && !lamps.includes(material)) {
        lamps.push(material);
        shine(material);
      }
      shadows.addShadowCaster(mesh, false);
      meshes.push(mesh);
    }
  };

  return {
    screens,
    ready: Promise.all([...plan.models].map(stand)).then(() => undefined),
    setNight(blend) {
      dark = blend;
      lamps.forEach(shine);
      litMaterial.emissiveIntensity = 0.12 + 0.75 * blend;
      night.set(blend);
      screens.setNight(blend);
    },
    dispose() {
      isDisposed = true;
      night.dispose();
      screens.dispose();
      for (const mesh of meshes) {
        shadows.removeShadowCaster(mesh, false);
        // The materials of models belong to their files, which may be used again.
        const isOwn = mesh === ground || mesh === drawn || mesh === lit;
        mesh.dispose(false, isOwn);
      }
    },
  };
}
