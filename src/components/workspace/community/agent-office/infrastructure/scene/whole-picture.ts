import type { Scene } from "./engine.ts";

const COMPILING_MS = 20_000;
/** Until then nobody sees a town without its office. Later the loading sign goes, ready or not. */
const HALF_BUILT_MS = 25_000;

/**
 * Whether the picture can be shown. What isn't compiled yet is left out of it without a word: rather none for a moment
 * than one with holes. The engine itself would also wait for a model that may never come.
 */
export class WholePicture {
  readonly #scene: Scene;
  readonly #madeAt = performance.now();
  #isFurnished = false;
  #isPeopled = false;
  #isPainted = false;
  #compilingSince: number | undefined;
  /** Each number of lights has shaders of its own. */
  #lights = 0;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  get hasAll(): boolean {
    return this.#isFurnished && this.#isPeopled;
  }
  furnished(): void {
    this.#isFurnished = true;
    this.#isPainted = false;
  }
  peopled(): void {
    this.#isPeopled = true;
    this.#isPainted = false;
  }
  /** Other light may need other shaders. */
  relit(): void {
    this.#isPainted = false;
  }

  isSeen(time: number): boolean {
    return this.hasAll || time - this.#madeAt > HALF_BUILT_MS;
  }

  canBePainted(time: number): boolean {
    const { lights, meshes } = this.#scene;
    if (this.#lights !== lights.length) this.#isPainted = false;
    this.#lights = lights.length;
    if (!this.hasAll || this.#isPainted) return true;
    this.#compilingSince ??= time;
    // Each is asked, for the question also begins the work.
    const missing = meshes.filter((mesh) => mesh.isEnabled() && !mesh.isReady(true));
    this.#isPainted = !missing.length || time - this.#compilingSince > COMPILING_MS;
    if (this.#isPainted) this.#compilingSince = undefined;
    return this.#isPainted;
  }
}
