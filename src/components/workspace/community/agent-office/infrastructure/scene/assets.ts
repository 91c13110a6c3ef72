import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import type { Material } from "@babylonjs/core/Materials/material.js";
import { pause } from "#src/utils/pause.ts";
import { unlessAborted } from "#shared/unless-aborted.ts";
import { officeAssetAddress } from "./asset-address.ts";
import { Detail } from "./detail.ts";
import { LoadAssetContainerAsync, PBRMaterial, type Scene } from "./engine.ts";
import { afterQuietTime } from "./quiet-time.ts";

type Loaded = AssetContainer | undefined;
/** When for so long nothing at all has come, something plain stands in the place of what is missing. */
const PATIENCE_MS = 5000;
/** After this time a model won't come any more; the next one may. */
const LOST_MS = 30_000;

/** Models of one scene, each fetched once. One that failed is tried again by whoever asks next. */
export class SceneAssets {
  readonly #scene: Scene;
  readonly #loading = new Map<string, { soon: Promise<Loaded>; whole: Promise<Loaded> }>();
  readonly #ending = new AbortController();
  #settled = 0;
  readonly #materials = new Map<string, Material>();
  readonly detail = new Detail();
  /** Whether anything has come at all. */
  hasAny = false;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** Made when it is first asked for, and then the same for all: birch is the same wood in each model. */
  shared<Kind extends Material>(name: string, make: () => Kind): Kind {
    const known = this.#materials.get(name);
    if (known) return known as Kind;
    const made = make();
    this.#materials.set(name, made);
    return made;
  }
  sharedMaterial(material: PBRMaterial): PBRMaterial {
    return this.shared(material.name, () => material);
  }
  /** Its surface without its colour: wood is wood, whether birch or walnut. */
  surfaceOf(material: PBRMaterial, shines: boolean, tune: (material: PBRMaterial) => void): PBRMaterial {
    const { metallic, roughness, backFaceCulling } = material;
    const kind = shines ? "light" : backFaceCulling ? "surface" : "green";
    const name = `${kind} ${[metallic, roughness].map((value) => value?.toFixed(2)).join(" ")}`;
    return this.shared(name, () => {
      const made = new PBRMaterial(name, this.#scene);
      Object.assign(made, { metallic, roughness, backFaceCulling });
      tune(made);
      return made;
    });
  }

  /** Which part of what was asked for has come or failed. */
  get loaded(): number {
    return this.#loading.size ? this.#settled / this.#loading.size : 0;
  }

  /** The model, however long it takes; undefined when it can't be had. */
  load(path: string): Promise<Loaded> {
    return this.#request(path).whole;
  }
  /** The model, if it comes at once. */
  soon(path: string): Promise<Loaded> {
    return this.#request(path).soon;
  }

  #request(path: string) {
    const known = this.#loading.get(path);
    if (known) return known;
    const { promise: soon, resolve } = Promise.withResolvers<Loaded>();
    const settle = (container?: AssetContainer) => {
      if (!this.#awaited.delete(settle)) return;
      this.#settled++;
      this.#wait();
      resolve(container);
    };
    this.#awaited.add(settle);
    this.#wait();
    const whole = this.#fetch(path, settle);
    void whole.then(settle);
    const request = { whole, soon };
    this.#loading.set(path, request);
    return request;
  }
  /** Those who don't want to wait for ever. */
  readonly #awaited = new Set<() => void>();
  #endWait: (() => void) | undefined;
  #wait(): void {
    this.#endWait?.();
    const giveUp = () => {
      for (const settle of this.#awaited) settle();
    };
    this.#endWait = this.#awaited.size ? afterQuietTime(PATIENCE_MS, giveUp) : undefined;
  }

  /** A line that breaks for a moment mustn't leave a hole in the room. */
  async #fetch(path: string, onMiss: () => void): Promise<Loaded> {
    const { signal } = this.#ending;
    for (const wait of [1000, 4000, 15_000, 0]) {
      try {
        const container = await this.#attempt(path);
        if (signal.aborted) return undefined;
        this.hasAny = true;
        return container;
      } catch (error) {
        if (signal.aborted) return undefined;
        console.warn("[agent-office] a model didn't come:", path, error);
        onMiss();
        if (wait) await pause(wait, signal).catch(() => undefined);
      }
    }
    this.#loading.delete(path);
    return undefined;
  }

  /** What comes after its time, or after the office has gone, leaves nothing behind. */
  async #attempt(path: string): Promise<AssetContainer> {
    const { signal } = this.#ending;
    signal.throwIfAborted();
    const coming = LoadAssetContainerAsync(await officeAssetAddress(path), this.#scene);
    let isLost = false;
    const tidy = (container: AssetContainer) => {
      // The loader begins the first clip of each model, and would play it for ever where nobody sees it.
      for (const group of container.animationGroups) group.stop();
      if (isLost || signal.aborted) container.dispose();
    };
    void coming.then(tidy, () => undefined);
    const { promise: late, reject } = Promise.withResolvers<never>();
    const endWait = afterQuietTime(LOST_MS, () => reject(new Error(`No answer after ${LOST_MS} ms`)));
    try {
      return await Promise.race([unlessAborted(coming, signal, () => new Error("The office is gone")), late]);
    } catch (error) {
      isLost = true;
      throw error;
    } finally {
      endWait();
    }
  }

  dispose(): void {
    this.#ending.abort();
    for (const settle of this.#awaited) settle();
    for (const { whole } of this.#loading.values()) void whole.then((container) => container?.dispose());
    this.#loading.clear();
  }
}
