import type { Mesh } from "./engine.ts";
import { coarseIndices } from "./plan/coarse.ts";

/** Corners closer together than this are one where everything is small. */
const COARSE_METRES = 0.032;
/** As many pixels has a metre there, or fewer. People are looked at more closely than grass. */
const COARSE_BELOW = { things: 40, people: 21 } as const;
interface Body {
  whole: number;
  coarse: number;
  below: number;
  isCoarse: boolean;
}

/** Bodies that are in the picture many times: seen from afar, they are drawn with a quarter of their triangles. */
export class Detail {
  readonly #bodies = new Map<Mesh, Body>();
  readonly #known = new WeakMap<object, number[]>();
  #pixels = Infinity;

  /** `source` names the shape: what has the same one shares the work. */
  add(mesh: Mesh, source: object = mesh, kind: keyof typeof COARSE_BELOW = "things"): void {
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
    this.#bodies.set(mesh, { whole, coarse: coarse.length, below: COARSE_BELOW[kind], isCoarse: false });
    mesh.onDisposeObservable.addOnce(() => void this.#bodies.delete(mesh));
    this.#show(mesh);
  }

  see(pixelsPerMetre: number): void {
    if (pixelsPerMetre === this.#pixels) return;
    this.#pixels = pixelsPerMetre;
    for (const mesh of this.#bodies.keys()) this.#show(mesh);
  }

  #show(mesh: Mesh): void {
    const body = this.#bodies.get(mesh)!;
    const { whole, coarse, below } = body;
    // A little more on the way back, or a camera at the border would switch all the time.
    const isCoarse = this.#pixels < below * (body.isCoarse ? 1.1 : 1);
    if (
      isCoarse === body.isCoarse &&
      mesh.subMeshes.every(({ indexCount }) => indexCount === (isCoarse ? coarse : whole))
    )
      return;
    body.isCoarse = isCoarse;
    for (const part of mesh.subMeshes)
      Object.assign(part, isCoarse ? { indexStart: whole, indexCount: coarse } : { indexStart: 0, indexCount: whole });
  }
}
