import { StandardMaterial } from "@babylonjs/core/Materials/standardMaterial.js";
import { Color3 } from "@babylonjs/core/Maths/math.color.js";
import { Mesh, VertexData, type Scene, type Vector3 } from "../engine.ts";
import { SolidBuilder } from "../plan/solids.ts";

const CYCLE_SECONDS = 6;
/** The clip's mouth is free again. */
const BURST_START_SECONDS = 2.6;
const STAGGER_SECONDS = 0.22;
const BURST_SECONDS = 2.4;
const MAX_OPACITY = 0.3;
const WISPS = 4;
const MOST = 32;
const { cos, max, min, PI, sin } = Math;

export interface SmokeWisp {
  x: number;
  y: number;
  z: number;
  scale: number;
  opacity: number;
}
const hidden: SmokeWisp = { x: 0, y: 0, z: 0, scale: 0, opacity: 0 };
/** One puff of a cigarette at a moment: they rise one after the other, curl, widen and fade. */
export function smokeWispFrame(elapsedSeconds: number, wispIndex: number, reducedMotion: boolean): SmokeWisp {
  if (reducedMotion) return wispIndex ? hidden : { x: 0.004, y: 0.06, z: 0, scale: 0.65, opacity: 0.055 };
  const inCycle = ((elapsedSeconds % CYCLE_SECONDS) + CYCLE_SECONDS) % CYCLE_SECONDS;
  const share = (inCycle - BURST_START_SECONDS - wispIndex * STAGGER_SECONDS) / BURST_SECONDS;
  if (share < 0 || share > 1) return hidden;
  const curl = share * 1.7 * PI + wispIndex * 0.72;
  return {
    x: sin(curl) * (0.012 + 0.038 * share),
    y: 0.018 + 0.27 * share,
    z: cos(0.72 * curl) * (0.008 + 0.018 * share),
    scale: 0.62 + 0.68 * share,
    opacity: MAX_OPACITY * min(1, share / 0.12) * min(1, (1 - share) / 0.34),
  };
}

/** The smoke of all cigarettes. */
export class Smoke {
  readonly #scene: Scene;
  readonly #matrices = new Float32Array(MOST * WISPS * 16);
  readonly #colours = new Float32Array(MOST * WISPS * 4);
  #mesh: Mesh | undefined;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  draw(embers: readonly Vector3[], seconds: number, isStill: boolean): void {
    if (!embers.length) {
      this.#mesh?.setEnabled(false);
      return;
    }
    const mesh = (this.#mesh ??= this.#make());
    let count = 0;
    for (const [smoker, ember] of embers.slice(0, MOST).entries())
      for (let index = 0; index < WISPS; index++) {
        const { x, y, z, scale, opacity } = smokeWispFrame(seconds + smoker * 1.7, index, isStill);
        if (!opacity) continue;
        const size = scale * (0.052 + 0.004 * index);
        const place = [size, 0, 0, 0, 0, size, 0, 0, 0, 0, size, 0, ember.x + x, ember.y + y, ember.z + z, 1];
        this.#matrices.set(place, count * 16);
        this.#colours.set([1, 1, 1, opacity], count * 4);
        count++;
      }
    mesh.setEnabled(count > 0);
    mesh.thinInstanceCount = max(0, count);
    mesh.thinInstanceBufferUpdated("matrix");
    mesh.thinInstanceBufferUpdated("color");
  }

  #make(): Mesh {
    const builder = new SolidBuilder();
    builder.ball([0, 0, 0], 1, "#FFFFFF");
    const mesh = new Mesh("smoke", this.#scene);
    Object.assign(new VertexData(), builder.mesh).applyToMesh(mesh);
    const material = new StandardMaterial("smoke", this.#scene);
    Object.assign(material, { disableLighting: true, emissiveColor: Color3.FromHexString("#B9C2BF") });
    Object.assign(mesh, { material, hasVertexAlpha: true, isPickable: false, alwaysSelectAsActiveMesh: true });
    mesh.thinInstanceSetBuffer("matrix", this.#matrices, 16, false);
    mesh.thinInstanceSetBuffer("color", this.#colours, 4, false);
    return mesh;
  }

  dispose(): void {
    this.#mesh?.dispose(false, true);
  }
}
