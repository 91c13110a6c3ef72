import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { illustrate } from "../look/ink.ts";
import { linear, look } from "../look/light.ts";
import type { SceneAssets } from "./assets.ts";
import { instancedCopies } from "./copies.ts";
import { Matrix, Mesh, PBRMaterial, Quaternion, Vector3, VertexData, type Scene } from "./engine.ts";
import { createRoomLights, type LampHour } from "./night.ts";
import { WorkstationScreens } from "./screens/screens.ts";
import type { SolidMesh } from "./plan/solids.ts";
import type { ModelPlacement, WorldPlan } from "./plan/world.ts";

/** What stands still in the scene: ground, walls and furniture, however many pieces, in a few strokes. */
export interface StandingWorld {
  /** The models have come, or never will. */
  ready: Promise<void>;
  screens: WorkstationScreens;
  setHour(hour: LampHour): void;
  /** Pieces and rugs that somebody holds in the hand aren't seen at their old places. */
  hide(ids: ReadonlySet<string>): void;
  dispose(): void;
}

export const tune = (material: PBRMaterial) => {
  Object.assign(material, { environmentIntensity: 0.42, maxSimultaneousLights: 7 });
  // Leaves and blades look up on both sides; turned over, half of them would be black.
  if (material.name.startsWith("green")) material.twoSidedLighting = false;
  illustrate(material);
};

export function paintedMesh(scene: Scene, name: string, solid: SolidMesh, roughness: number): Mesh {
  const mesh = new Mesh(name, scene);
  Object.assign(new VertexData(), solid).applyToMesh(mesh);
  const material = new PBRMaterial(name, scene);
  Object.assign(material, { metallic: 0, roughness, backFaceCulling: false });
  tune(material);
  Object.assign(mesh, { material, receiveShadows: true, alwaysSelectAsActiveMesh: true, isPickable: false });
  mesh.freezeWorldMatrix();
  return mesh;
}

export const matricesOf = (placements: readonly ModelPlacement[]): Float32Array => {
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
  const roomLights = createRoomLights(scene, plan);
  const screens = new WorkstationScreens(scene, plan.screens);
  const lamps: PBRMaterial[] = [];
  let [isDisposed, dark] = [false, 0];
  const shine = (material: PBRMaterial) => {
    material.emissiveColor = linear("#FFD9A0");
    material.emissiveIntensity = dark * look.lamps;
  };
  const litMaterial = lit.material as PBRMaterial;
  litMaterial.emissiveColor = linear("#FFF1DC");
  let hidden: ReadonlySet<string> = new Set();
  const copiesOf = new Map<readonly ModelPlacement[], Mesh[]>();
  /** Whoever is hidden has no size. */
  const place = (placements: readonly ModelPlacement[]) => {
    const all = matricesOf(placements);
    for (const [index, { id }] of placements.entries()) if (hidden.has(id)) all.fill(0, index * 16, index * 16 + 15);
    return all;
  };
  const emptied = (mesh: Mesh, { positions }: SolidMesh, spans: readonly (readonly [number, number])[]) => {
    const all = Float32Array.from(positions);
    for (const [from, to] of spans) all.fill(0, from, to);
    if (all.length) mesh.setVerticesData("position", all);
  };

  const stand = async ([path, placements]: [string, readonly ModelPlacement[]]) => {
    const container = await assets.load(path);
    if (!container || isDisposed) return;
    const copies = instancedCopies(
      container,
      assets,
      { name: `town ${path}`, matrices: place(placements), isStatic: true },
      tune,
    );
    copiesOf.set(placements, copies);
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
    setHour(hour) {
      dark = hour.night;
      lamps.forEach(shine);
      litMaterial.emissiveIntensity = 0.12 + 0.75 * dark;
      roomLights.set(hour);
      screens.setNight(dark);
    },
    hide(ids) {
      const touched = (id: string) => hidden.has(id) !== ids.has(id);
      const isTouched = (all: Iterable<string>) => [...all].some(touched);
      if (!isTouched([...hidden, ...ids])) return;
      const changed = new Set([...hidden, ...ids].filter(touched));
      hidden = ids;
      for (const [placements, copies] of copiesOf)
        if (placements.some(({ id }) => changed.has(id)))
          for (const mesh of copies) mesh.thinInstanceSetBuffer("matrix", place(placements), 16, true);
      const spans = [...ids].flatMap((id) => plan.spans.get(id) ?? []);
      emptied(
        drawn,
        plan.drawn,
        spans.map((span) => span.drawn),
      );
      emptied(
        lit,
        plan.lit,
        spans.map((span) => span.lit),
      );
      emptied(
        ground,
        plan.ground,
        [...ids].flatMap((id) => (plan.rugSpans.has(id) ? [plan.rugSpans.get(id)!] : [])),
      );
      screens.hide(new Set(plan.screens.flatMap(({ id }, index) => (ids.has(id) ? [index] : []))));
    },
    dispose() {
      isDisposed = true;
      roomLights.dispose();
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
