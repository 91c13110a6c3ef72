import type { TownInteractionSlot } from "../../application/projection.ts";
import { turnedOffset } from "../../domain/geometry.ts";
import { Matrix, Quaternion, Vector3, type Mesh, type Scene } from "./engine.ts";
import { SolidBuilder } from "./plan/solids.ts";
import { paintedMesh } from "./world.ts";

const STRIPES = 5;
const LENGTH = 1.15;
/** Metres a second. */
const SPEED = 1.6;
const one = Vector3.One();

/** The marks on the belts of treadmills: they run exactly while somebody runs there, and stay where they stopped. */
export class Belts {
  readonly #mesh: Mesh;
  #slots: readonly TownInteractionSlot[] = [];
  readonly #run = new Map<string, number>();
  #seenAt = 0;

  constructor(scene: Scene) {
    const builder = new SolidBuilder();
    builder.add([{ at: [0, 0, 0], size: [0.4, 0.004, 0.025], colour: "#7C898D" }], { x: 0, y: 0, z: 0 });
    this.#mesh = paintedMesh(scene, "town-belts", builder.mesh, 0.9);
    this.#mesh.setEnabled(false);
  }

  setSlots(slots: readonly TownInteractionSlot[]): void {
    this.#slots = slots.filter(({ capability }) => capability === "equipment.treadmill");
    this.#mesh.setEnabled(this.#slots.length > 0);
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
    if (!this.#slots.length) return;
    const matrices = new Float32Array(this.#slots.length * STRIPES * 16);
    let at = 0;
    for (const { id, destination, rotationY } of this.#slots)
      for (let stripe = 0; stripe < STRIPES; stripe++) {
        // The belt runs towards whoever looks at the runner's back.
        const along = LENGTH / 2 - (((stripe * LENGTH) / STRIPES + (this.#run.get(id) ?? 0)) % LENGTH);
        const { x, z } = turnedOffset(0, along, rotationY);
        const place = new Vector3(destination.x + x, destination.y + 0.004, destination.z + z);
        Matrix.Compose(one, Quaternion.RotationAxis(Vector3.UpReadOnly, rotationY), place).copyToArray(matrices, at);
        at += 16;
      }
    this.#mesh.thinInstanceSetBuffer("matrix", matrices, 16, false);
  }

  dispose(): void {
    this.#mesh.dispose(false, true);
  }
}
