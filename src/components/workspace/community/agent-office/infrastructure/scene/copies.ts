import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import type { SceneAssets } from "./assets.ts";
import { Mesh, type PBRMaterial } from "./engine.ts";

/** From this number on it counts how many triangles a copy has. */
const MANY = 12;

/** The meshes of a model, each to be drawn at many places in one stroke. `tune` prepares a material that is new here. */
export function instancedCopies(
  container: AssetContainer,
  assets: SceneAssets,
  { name, matrices, isStatic }: { name: string; matrices: Float32Array; isStatic: boolean },
  tune: (material: PBRMaterial) => void,
): Mesh[] {
  return container.meshes.flatMap((source) => {
    if (!(source instanceof Mesh) || source.getTotalVertices() === 0) return [];
    // A copy of its own: others may need other places of the same model.
    const mesh = source.clone(name, null, true);
    mesh.makeGeometryUnique();
    const own = source.computeWorldMatrix(true).clone();
    mesh.parent = null;
    // Who stands still needs no bones: without them an animal has the pose in which it was made.
    mesh.skeleton = null;
    mesh.rotationQuaternion = null;
    mesh.position.setAll(0);
    mesh.rotation.setAll(0);
    mesh.scaling.setAll(1);
    // What has bones is modelled where it stands, whatever its node says.
    if (!source.skeleton) mesh.bakeTransformIntoVertices(own);
    mesh.setEnabled(true);
    if (matrices.length >= MANY * 16) assets.detail.add(mesh, source);
    mesh.thinInstanceSetBuffer("matrix", matrices, 16, isStatic);
    Object.assign(mesh, { receiveShadows: true, alwaysSelectAsActiveMesh: true, isPickable: false });
    mesh.freezeWorldMatrix();
    lent(mesh, source.material as PBRMaterial, assets, tune);
    return [mesh];
  });
}

/** Gives a mesh the material that all of this name share. `tune` prepares one that is new in the scene. */
export function lent(mesh: Mesh, own: PBRMaterial, assets: SceneAssets, tune: (material: PBRMaterial) => void): void {
  const scene = mesh.getScene();
  const material = assets.sharedMaterial(own);
  mesh.material = material;
  if (scene.materials.includes(material)) return;
  scene.addMaterial(material);
  tune(material);
}
