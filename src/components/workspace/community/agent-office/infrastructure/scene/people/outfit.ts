import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { CreateLathe } from "@babylonjs/core/Meshes/Builders/latheBuilder.js";
import type { Point } from "../../../domain/geometry.ts";
import { illustrate } from "../../look/ink.ts";
import { linear } from "../../look/light.ts";
import {
  BakedVertexAnimationManager,
  Matrix,
  Mesh,
  PBRMaterial,
  Quaternion,
  Vector3,
  type RawTexture,
  type Scene,
} from "../engine.ts";

export const MOST_FIGURES = 128;
const ROW = "bakedVertexAnimationSettingsInstanced";

/** One figure file, drawn in one stroke for all who wear it. */
export class Outfit {
  readonly mesh: Mesh;
  /** Where the mesh itself is: joints of a pose are in its frame. */
  readonly home: Matrix;
  readonly #back: Matrix;
  readonly #shadows: ShadowGenerator;
  readonly #matrices = new Float32Array(MOST_FIGURES * 16);
  readonly #rows = new Float32Array(MOST_FIGURES * 4);
  #count = 0;

  /** With a texture of poses its bones follow their rows; without one it has none. */
  constructor(mesh: Mesh, shadows: ShadowGenerator, poses?: RawTexture) {
    this.mesh = mesh;
    this.#shadows = shadows;
    const scene = mesh.getScene();
    this.home = mesh.computeWorldMatrix(true).clone();
    this.#back = Matrix.Invert(this.home);
    mesh.thinInstanceSetBuffer("matrix", this.#matrices, 16, false);
    if (poses) {
      const manager = new BakedVertexAnimationManager(scene);
      manager.texture = poses;
      manager.time = 0;
      mesh.bakedVertexAnimationManager = manager;
      mesh.thinInstanceRegisterAttribute(ROW, 4);
      mesh.thinInstanceSetBuffer(ROW, this.#rows, 4, false);
      // The poses say where the bones are: the engine needn't reckon them again for each frame.
      mesh.skeleton?.prepare(true);
      if (mesh.skeleton) mesh.skeleton.prepare = () => undefined;
    }
    mesh.thinInstanceCount = 0;
    Object.assign(mesh, { alwaysSelectAsActiveMesh: true, receiveShadows: true, isPickable: false });
    // Shadows are cut at the bounds of what throws them: the whole town, said once.
    const corner = (x: number, y: number, z: number) => Vector3.TransformCoordinates(new Vector3(x, y, z), this.#back);
    const [low, high] = [corner(-80, 0, -80), corner(80, 3, 80)];
    mesh.doNotSyncBoundingInfo = true;
    mesh.buildBoundingInfo(Vector3.Minimize(low, high), Vector3.Maximize(low, high), this.home);
    const material = mesh.material as PBRMaterial;
    Object.assign(material, { environmentIntensity: 0.42, maxSimultaneousLights: 7 });
    illustrate(material);
    shadows.addShadowCaster(mesh, false);
  }

  begin(): void {
    this.#count = 0;
  }
  /** Somebody who wears it stands here, in the pose of this row. */
  place(at: Matrix, row: number): void {
    const index = this.#count++;
    this.home
      .multiply(at)
      .multiply(this.#back)
      .copyToArray(this.#matrices, index * 16);
    this.#rows.fill(row, index * 4, index * 4 + 2);
  }
  finish(): void {
    const { mesh } = this;
    mesh.setEnabled(this.#count > 0);
    mesh.thinInstanceCount = this.#count;
    mesh.thinInstanceBufferUpdated("matrix");
    if (mesh.bakedVertexAnimationManager) mesh.thinInstanceBufferUpdated(ROW);
  }

  setShadows(areWanted: boolean): void {
    if (areWanted) this.#shadows.addShadowCaster(this.mesh, false);
    else this.#shadows.removeShadowCaster(this.mesh, false);
  }

  dispose(): void {
    this.#shadows.removeShadowCaster(this.mesh, false);
    this.mesh.bakedVertexAnimationManager = null;
    this.mesh.dispose();
  }
}

/** The body in a figure's file. */
export const bodyOf = ({ meshes }: AssetContainer): Mesh | undefined =>
  meshes.find((mesh): mesh is Mesh => mesh instanceof Mesh && mesh.skeleton !== null && mesh.getTotalVertices() > 0);

/** Half its width at each height: a friendly pawn for whoever has no figure. */
const PAWN: readonly (readonly [width: number, height: number])[] = [
  [0, 0],
  [0.22, 0],
  [0.235, 0.03],
  [0.2, 0.1],
  [0.155, 0.55],
  [0.165, 0.95],
  [0.15, 1.12],
  [0.07, 1.2],
  [0.07, 1.23],
  [0.125, 1.29],
  [0.16, 1.42],
  [0.13, 1.55],
  [0.07, 1.61],
  [0, 1.63],
];
export function plainBody(scene: Scene): Mesh {
  const shape = PAWN.map(([width, height]) => new Vector3(width, height, 0));
  const mesh = CreateLathe("plain-body", { shape, tessellation: 20 }, scene);
  const material = new PBRMaterial("plain-body", scene);
  Object.assign(material, { metallic: 0, roughness: 0.7, backFaceCulling: false, albedoColor: linear("#DBD0BC") });
  mesh.material = material;
  return mesh;
}

const upright = Quaternion.Identity();
const size = Vector3.One();
const place = Vector3.Zero();
interface Stand extends Point {
  turn: number;
  scale?: number | undefined;
}
export function standsAt({ x, y, z, turn, scale = 1 }: Stand): Matrix {
  Quaternion.RotationAxisToRef(Vector3.UpReadOnly, turn, upright);
  return Matrix.Compose(size.setAll(scale), upright, place.set(x, y, z));
}
