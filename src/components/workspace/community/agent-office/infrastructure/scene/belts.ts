import type { TownInteractionSlot } from "../../application/projection.ts";
import { turnedOffset } from "../../domain/geometry.ts";
import { Matrix, type Mesh, type Scene } from "./engine.ts";
import { SolidBuilder } from "./plan/solids.ts";
import { paintedMesh } from "./world.ts";

const [SLATS, SPACING] = [16, 0.1325];
const LENGTH = SLATS * SPACING;
/** Two belts side by side don't run in step. */
const OFFSET = 0.19;
/** Metres a second. */
const SPEED = 1.6;
const turned = new Matrix();

/** The slats on the belts of treadmills: they run exactly while somebody runs there, and stay where they stopped. */
export class Belts {
  readonly #mesh: Mesh;
  #slots: readonly TownInteractionSlot[] = [];
  #matrices = new Float32Array();
  readonly #run = new Map<string, number>();
  #seenAt = 0;

  constructor(scene: Scene) {
    const builder = new SolidBuilder();
    builder.add([{ at: [0, 0, 0], size: [0.62, 0.02, 0.03], colour: "#7C898D" }], { x: 0, y: 0, z: 0 });
    this.#mesh = paintedMesh(scene, "town-belts", builder.mesh, 0.9);
    this.#mesh.setEnabled(false);
  }

  setSlots(slots: readonly TownInteractionSlot[]): void {
    this.#slots = slots.filter(({ capability }) => capability === "equipment.treadmill");
    this.#mesh.setEnabled(this.#slots.length > 0);
    if (!this.#slots.length) return;
    this.#matrices = new Float32Array(this.#slots.length * SLATS * 16);
    this.#mesh.thinInstanceSetBuffer("matrix", this.#matrices, 16, false);
    this.#place();
  }

  update(busy: ReadonlySet<string>, seconds: number): void {
    const passed = Math.min(0.5, Math.max(0, seconds - this.#seenAt));
    this.#seenAt = seconds;
    const running = this.#slots.filter(({ id }) => busy.has(id));
    for (const { id } of running) this.#run.set(id, ((this.#run.get(id) ?? 0) + passed * SPEED) % LENGTH);
    if (running.length) this.#place();
  }

  #place(): void {
    let at = 0;
    for (const [index, { id, destination, rotationY }] of this.#slots.entries()) {
      const run = (this.#run.get(id) ?? 0) + index * OFFSET;
      Matrix.RotationYToRef(rotationY, turned);
      for (let slat = 0; slat < SLATS; slat++) {
        // The belt runs towards whoever looks at the runner's back.
        const along = LENGTH / 2 - ((slat * SPACING + run) % LENGTH);
        const { x, z } = turnedOffset(0, along, rotationY);
        turned.setTranslationFromFloats(destination.x + x, destination.y - 0.01, destination.z + z);
        turned.copyToArray(this.#matrices, at);
        at += 16;
      }
    }
    this.#mesh.thinInstanceBufferUpdated("matrix");
  }

  dispose(): void {
    this.#mesh.dispose(false, true);
  }
}
