import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import type { Triple } from "../../../domain/geometry.ts";
import { Matrix, Quaternion, Vector3, type Mesh, type Scene } from "../engine.ts";
import { SolidBuilder, type Solid } from "../plan/solids.ts";
import { paintedMesh } from "../world.ts";

const box = (at: Triple, size: Triple, colour: string): Solid => ({ at, size, colour });
const rod = (round: "x" | "y" | "z", at: Triple, size: Triple, colour: string): Solid => ({ at, size, colour, round });

/** Where the thing is: at one hand, upright, or along the line from the right hand to the left one. */
type Grip = "left" | "right" | "between" | "along";
/** In their own frame: y is up, x the line from hand to hand. */
const things: Readonly<Record<string, { grip: Grip; solids: readonly Solid[] }>> = {
  "Coffee Sip": {
    grip: "left",
    solids: [
      rod("y", [0, 0.02, 0.02], [0.075, 0.095, 0.075], "#F1EFE8"),
      rod("y", [0, 0.068, 0.02], [0.06, 0.004, 0.06], "#7A4E32"),
    ],
  },
  "Eating Rice": {
    grip: "left",
    solids: [
      rod("y", [0, 0.04, 0], [0.13, 0.06, 0.13], "#14586C"),
      rod("y", [0, 0.074, 0], [0.11, 0.012, 0.11], "#F4F2EA"),
    ],
  },
  "Phone Chat": { grip: "right", solids: [box([0, 0.03, 0], [0.02, 0.15, 0.07], "#262F35")] },
  "Snack Bite": { grip: "right", solids: [rod("y", [0, 0.03, 0], [0.06, 0.06, 0.06], "#C98B45")] },
  "Parcel Receive": {
    grip: "between",
    solids: [box([0, 0.02, 0], [0.36, 0.26, 0.3], "#C99A62"), box([0, 0.152, 0], [0.36, 0.004, 0.05], "#EADFC8")],
  },
  "Barbell Lift": {
    grip: "along",
    solids: [
      rod("x", [0, 0, 0], [2.1, 0.032, 0.032], "#8C989B"),
      ...[-0.93, -0.86, 0.86, 0.93].map((x) => rod("x", [x, 0, 0], [0.05, 0.44, 0.44], "#14586C")),
    ],
  },
  "Billiards Shot": { grip: "along", solids: [rod("x", [0.32, 0, 0], [1.45, 0.026, 0.026], "#D9AE74")] },
  "Guitar Strum": {
    grip: "along",
    solids: [
      box([-0.22, -0.02, 0], [0.42, 0.34, 0.09], "#BD6E52"),
      box([0.22, 0.02, 0.01], [0.62, 0.05, 0.03], "#8A5A35"),
      box([0.56, 0.03, 0.01], [0.12, 0.08, 0.025], "#4B5960"),
    ],
  },
};
export const isHeld = (clip: string): boolean => Object.hasOwn(things, clip);

export interface Holder {
  clip: string;
  /** Both hands, in the world. */
  left: Vector3;
  right: Vector3;
  turn: number;
}
const one = Vector3.One();

/** Places the thing that belongs to what somebody does. */
export function heldAt({ clip, left, right, turn }: Holder): Matrix {
  const { grip } = things[clip]!;
  const at = grip === "left" ? left : grip === "right" ? right : Vector3.Center(left, right);
  let turned = Quaternion.RotationAxis(Vector3.UpReadOnly, turn);
  if (grip === "along") {
    const along = left.subtract(right).normalize();
    const ahead = Vector3.Cross(along, Vector3.UpReadOnly).normalize();
    turned = Quaternion.RotationQuaternionFromAxis(along, Vector3.Cross(ahead, along), ahead);
  }
  return Matrix.Compose(one, turned, at);
}

/** Cups, cues and parcels of everybody at once: one stroke for each kind. */
export class HeldThings {
  readonly #scene: Scene;
  readonly #shadows: ShadowGenerator;
  readonly #meshes = new Map<string, Mesh>();

  constructor(scene: Scene, shadows: ShadowGenerator) {
    this.#scene = scene;
    this.#shadows = shadows;
  }

  draw(holders: readonly Holder[]): void {
    const byClip = Map.groupBy(holders, ({ clip }) => clip);
    for (const [clip, mesh] of this.#meshes) if (!byClip.has(clip)) mesh.setEnabled(false);
    for (const [clip, all] of byClip) {
      const mesh = this.#meshOf(clip);
      const matrices = new Float32Array(all.length * 16);
      for (const [index, holder] of all.entries()) heldAt(holder).copyToArray(matrices, index * 16);
      mesh.thinInstanceSetBuffer("matrix", matrices, 16, false);
      mesh.setEnabled(true);
    }
  }
  #meshOf(clip: string): Mesh {
    const known = this.#meshes.get(clip);
    if (known) return known;
    const builder = new SolidBuilder();
    builder.add(things[clip]!.solids, { x: 0, y: 0, z: 0 });
    const mesh = paintedMesh(this.#scene, `held ${clip}`, builder.mesh, 0.7);
    this.#shadows.addShadowCaster(mesh, false);
    this.#meshes.set(clip, mesh);
    return mesh;
  }

  dispose(): void {
    for (const mesh of this.#meshes.values()) {
      this.#shadows.removeShadowCaster(mesh, false);
      mesh.dispose(false, true);
    }
    this.#meshes.clear();
  }
}
