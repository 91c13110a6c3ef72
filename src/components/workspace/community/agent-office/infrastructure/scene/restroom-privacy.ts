import type { Point } from "../../domain/geometry.ts";
import { stableUnit } from "../../domain/stable-unit.ts";
import { TOWN_ACTION_CALIBRATION } from "../../modules/furniture.ts";
import { linear } from "../look/light.ts";
import { Matrix, Quaternion, Vector3, type Mesh, type Scene } from "./engine.ts";
import { SolidBuilder } from "./plan/solids.ts";
import { paintedMesh } from "./world.ts";

/** So many rest there at once; a third one waits outside. */
const MOST = 2;
const tones = ["#AFCBCF", "#C9DCDD", "#DBD0BC", "#97B6BA", "#E6E1D6"].map((hex) => linear(hex).asArray());

export function createRestroomPrivacyMosaic(scene: Scene): Mesh {
  const block = new SolidBuilder();
  block.add([{ at: [0, 0, 0], size: [1, 1, 1], colour: "#FFFFFF" }], { x: 0, y: 0, z: 0 });
  const mesh = paintedMesh(scene, "town-restroom-privacy-mosaic", block.mesh, 0.9);
  mesh.metadata = { townWorld: true, restroomPrivacy: true };
  mesh.alwaysSelectAsActiveMesh = false;
  mesh.setEnabled(false);
  mesh.thinInstanceCount = 0;
  return mesh;
}

/** Rings of blocks around whoever wants to be alone, like the pixels over a face on television. */
export function updateRestroomPrivacyMosaic(mesh: Mesh, poses: readonly Readonly<Point>[]): void {
  mesh.setEnabled(poses.length > 0);
  if (!poses.length) {
    mesh.thinInstanceCount = 0;
    return;
  }
  const { segments, rows, radius, radialDepth, segmentOverlap, rowGap, pixelHeight, positionY, coreWidth, coreHeight } =
    TOWN_ACTION_CALIBRATION.restroom.privacyMosaic;
  const width = ((2 * Math.PI * radius) / segments) * segmentOverlap;
  const matrices: Matrix[] = [];
  const put = (size: Vector3, yaw: number, at: Vector3) =>
    matrices.push(Matrix.Compose(size, Quaternion.RotationAxis(Vector3.UpReadOnly, yaw), at));
  for (const { x, y, z } of poses) {
    put(new Vector3(coreWidth, coreHeight, coreWidth), 0, new Vector3(x, y + positionY, z));
    for (let row = 0; row < rows; row++)
      for (let segment = 0; segment < segments; segment++) {
        const yaw = (segment / segments) * 2 * Math.PI;
        const high = y + positionY + (row - (rows - 1) / 2) * rowGap;
        const place = new Vector3(x + Math.sin(yaw) * radius, high, z + Math.cos(yaw) * radius);
        put(new Vector3(width, pixelHeight, radialDepth), yaw, place);
      }
  }
  const [all, colours] = [new Float32Array(matrices.length * 16), new Float32Array(matrices.length * 4).fill(1)];
  for (const [index, matrix] of matrices.entries()) {
    matrix.copyToArray(all, index * 16);
    colours.set(tones[Math.floor(stableUnit(`pixel:${index}`) * tones.length)]!, index * 4);
  }
  mesh.thinInstanceSetBuffer("matrix", all, 16, true);
  mesh.thinInstanceSetBuffer("color", colours, 4, true);
  mesh.thinInstanceRefreshBoundingInfo();
}

/** Keeps the mosaic where somebody rests, and touches it only when that changes. */
export class RestroomPrivacy {
  readonly #mesh: Mesh;
  #signature = "";

  constructor(scene: Scene) {
    this.#mesh = createRestroomPrivacyMosaic(scene);
  }
  cover(resting: readonly Readonly<Point>[]): void {
    const poses = resting.slice(0, MOST);
    const signature = poses.map(({ x, y, z }) => [x, y, z].map((value) => value.toFixed(2)).join()).join(";");
    if (signature === this.#signature) return;
    this.#signature = signature;
    updateRestroomPrivacyMosaic(this.#mesh, poses);
  }
  dispose(): void {
    this.#mesh.dispose(false, true);
  }
}
