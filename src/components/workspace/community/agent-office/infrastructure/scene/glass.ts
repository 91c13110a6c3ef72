import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { linear } from "../look/light.ts";
import { Color3 } from "@babylonjs/core/Maths/math.color.js";
import { Mesh, VertexData, type Scene } from "./engine.ts";
import type { SolidMesh } from "./plan/solids.ts";

const [DAY, NIGHT] = [linear("#FFFFFF"), linear("#52646E")];

/** Panes: one sees through them. They have the same kind of shader as painted light. */
export function glassMesh(scene: Scene, solid: SolidMesh): Mesh {
  const mesh = new Mesh("town-glass", scene);
  Object.assign(new VertexData(), solid).applyToMesh(mesh);
  const material = new StandardMaterial("town-glass", scene);
  Object.assign(material, { disableLighting: true, backFaceCulling: false, alpha: 0.3 });
  material.emissiveColor = DAY.clone();
  Object.assign(mesh, { material, hasVertexAlpha: true, isPickable: false, alwaysSelectAsActiveMesh: true });
  return mesh;
}

/** They have no light of their own. From 0 by day to 1 at night. */
export function shadeGlass(mesh: Mesh, night: number): void {
  Color3.LerpToRef(DAY, NIGHT, night, (mesh.material as StandardMaterial).emissiveColor);
}
