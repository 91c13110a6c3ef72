import type { Mesh } from "./engine.ts";
import { coarseIndices } from "./plan/coarse.ts";

/** Corners closer together than this are one where everything is small. */
const COARSE_METRES = 0.032;
/** As many pixels has a metre there, or fewer. */
const COARSE_BELOW = 40;

/** Bodies that are in the picture many times: seen from afar, they are drawn with a quarter of their triangles. */
export class Detail {
  readonly #bodies = new Map<Mesh, { whole: number; coarse: number }>();
  readonly #known = new WeakMap<object, number[]>();
  #isCoarse = false;

  /** `source` names the shape: what has the same one shares the work. */
  add(mesh: Mesh, source: object = mesh): void {
    const [positions, normals, indices] = [
      mesh.getVerticesData("position"),
      mesh.getVerticesData("normal"),
      mesh.getIndices(),
    ];
    if (!positions || !normals || !indices) return;
    let coarse = this.#known.get(source);
    if (!coarse)
      this.#known.set(
        source,
        (coarse = coarseIndices(
          { positions, normals, indices, colors: mesh.getVerticesData("color") ?? undefined },
          COARSE_METRES,
        )),
      );
    if (coarse.length < 3 || coarse.length > indices.length * 0.8) return;
    const whole = indices.length;
    mesh.setIndices([...indices, ...coarse], positions.length / 3);
    this.#bodies.set(mesh, { whole, coarse: coarse.length });
    mesh.onDisposeObservable.addOnce(() => void this.#bodies.delete(mesh));
    this.#show(mesh);
  }

  see(pixelsPerMetre: number): void {
    // A little more on the way back, or a camera at the border would switch all the time.
    const isCoarse = pixelsPerMetre < COARSE_BELOW * (this.#isCoarse ? 1.1 : 1);
    if (isCoarse === this.#isCoarse) return;
    this.#isCoarse = isCoarse;
    for (const mesh of this.#bodies.keys()) this.#show(mesh);
  }

  #show(mesh: Mesh): void {
    const { whole, coarse } = this.#bodies.get(mesh)!;
    for (const part of mesh.subMeshes)
      Object.assign(
        part,
        this.#isCoarse ? { indexStart: whole, indexCount: coarse } : { indexStart: 0, indexCount: whole },
      );
  }
}
