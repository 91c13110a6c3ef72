import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import type { Triple } from "../../domain/geometry.ts";
import { linear } from "../look/light.ts";
import { Mesh, VertexData, type Scene } from "./engine.ts";

/** Light that is painted: it brightens what lies below it, and however much of it there is, it is one stroke. */
export class SoftLight {
  readonly #positions: number[] = [];
  readonly #normals: number[] = [];
  readonly #colors: number[] = [];
  readonly #indices: number[] = [];

  vertex([x, y, z]: Triple, colour: string, strength: number): number {
    this.#positions.push(x, y, z);
    this.#normals.push(0, 1, 0);
    this.#colors.push(...linear(colour).asArray(), strength);
    return this.#positions.length / 3 - 1;
  }
  /** Between three corners or more. */
  face(first: number, ...others: readonly number[]): void {
    for (const [index, next] of others.slice(1).entries()) this.#indices.push(first, others[index]!, next);
  }

  mesh(scene: Scene, name: string): Mesh {
    const mesh = new Mesh(name, scene);
    const data = { positions: this.#positions, normals: this.#normals, colors: this.#colors, indices: this.#indices };
    Object.assign(new VertexData(), data).applyToMesh(mesh);
    const material = new StandardMaterial(name, scene);
    Object.assign(material, { disableLighting: true, backFaceCulling: false, alphaMode: 1 });
    material.emissiveColor.set(1, 1, 1);
    Object.assign(mesh, { material, hasVertexAlpha: true, isPickable: false, alwaysSelectAsActiveMesh: true });
    return mesh;
  }
}
