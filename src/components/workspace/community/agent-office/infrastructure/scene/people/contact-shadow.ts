import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import type { Point } from "../../../domain/geometry.ts";
import { Mesh, VertexData, type Scene } from "../engine.ts";

const SIDES = 18;
const RADIUS = 0.34;
const DARKNESS = 0.34;
const MOST = 128;

/** A soft dark round below each figure: whatever other shadows there are, it stands on the floor. */
export class ContactShadows {
  readonly #mesh: Mesh;
  readonly #matrices = new Float32Array(MOST * 16);

  constructor(scene: Scene) {
    const [positions, normals, colors, indices]: [number[], number[], number[], number[]] = [
      [0, 0, 0],
      [0, 1, 0],
      [0, 0, 0, DARKNESS],
      [],
    ];
    for (let side = 0; side < SIDES; side++) {
      const angle = (side / SIDES) * 2 * Math.PI;
      positions.push(Math.cos(angle) * RADIUS, 0, Math.sin(angle) * RADIUS);
      normals.push(0, 1, 0);
      colors.push(0, 0, 0, 0);
      indices.push(0, side + 1, ((side + 1) % SIDES) + 1);
    }
    this.#mesh = new Mesh("town-contact-shadows", scene);
    Object.assign(new VertexData(), { positions, normals, colors, indices }).applyToMesh(this.#mesh);
    const material = new StandardMaterial("town-contact-shadows", scene);
    Object.assign(material, { disableLighting: true, backFaceCulling: false });
    material.emissiveColor.set(1, 1, 1);
    Object.assign(this.#mesh, { material, hasVertexAlpha: true, isPickable: false, alwaysSelectAsActiveMesh: true });
    this.#mesh.thinInstanceSetBuffer("matrix", this.#matrices, 16, false);
    this.#mesh.thinInstanceCount = 0;
  }

  /** Below everybody who stands on the floor. */
  place(points: readonly Point[]): void {
    for (const [index, { x, y, z }] of points.slice(0, MOST).entries())
      this.#matrices.set([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, Math.max(0.026, y + 0.004), z, 1], index * 16);
    this.#mesh.thinInstanceCount = Math.min(MOST, points.length);
    this.#mesh.thinInstanceBufferUpdated("matrix");
  }

  dispose(): void {
    this.#mesh.dispose(false, true);
  }
}
