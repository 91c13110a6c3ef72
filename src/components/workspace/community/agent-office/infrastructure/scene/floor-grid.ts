import type { TownLayout } from "../../domain/layout-record.ts";
import type { Mesh, Scene } from "./engine.ts";
import { SolidBuilder } from "./plan/solids.ts";
import { paintedMesh } from "./world.ts";

const LINE = 0.016;
/** Over the rugs. */
const HEIGHT = 0.034;
const COLOUR = "#14586C";
const STRENGTH = 0.3;

/** The steps in which furniture moves, on the floor while somebody has a piece in the hand. */
export class FloorGrid {
  readonly #scene: Scene;
  #mesh: Mesh | undefined;
  #key = "";

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  show({ bounds, gridSize }: Pick<TownLayout, "bounds" | "gridSize">): void {
    const key = [...Object.values(bounds), gridSize].join();
    if (key !== this.#key) this.#build(bounds, gridSize);
    this.#key = key;
    this.#mesh!.isVisible = true;
  }
  hide(): void {
    if (this.#mesh) this.#mesh.isVisible = false;
  }

  #build({ minX, maxX, minZ, maxZ }: TownLayout["bounds"], step: number): void {
    this.dispose();
    const lines = new SolidBuilder();
    const first = (least: number) => Math.ceil(least / step) * step;
    for (let x = first(minX); x <= maxX; x += step)
      lines.flat({ centerX: x, centerZ: 0, width: LINE, depth: maxZ - minZ, rotationY: 0 }, HEIGHT, COLOUR);
    for (let z = first(minZ); z <= maxZ; z += step)
      lines.flat({ centerX: 0, centerZ: z, width: maxX - minX, depth: LINE, rotationY: 0 }, HEIGHT, COLOUR);
    this.#mesh = paintedMesh(this.#scene, "town-floor-grid", lines.mesh, 1);
    this.#mesh.visibility = STRENGTH;
  }

  dispose(): void {
    this.#mesh?.dispose(false, true);
    this.#mesh = undefined;
    this.#key = "";
  }
}
