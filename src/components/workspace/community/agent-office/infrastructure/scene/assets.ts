import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import { publicAsset } from "#src/utils/public-asset.ts";
import { LoadAssetContainerAsync, type PBRMaterial, type Scene } from "./engine.ts";

/** Models of one scene, each fetched once. One that failed is tried again by whoever asks next. */
export class SceneAssets {
  readonly #scene: Scene;
  readonly #loading = new Map<string, Promise<AssetContainer | undefined>>();
  #isEnded = false;
  #settled = 0;
  readonly #materials = new Map<string, PBRMaterial>();

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** Birch is the same wood in each model: one material serves them all. */
  sharedMaterial(material: PBRMaterial): PBRMaterial {
    const known = this.#materials.get(material.name);
    if (known) return known;
    this.#materials.set(material.name, material);
    return material;
  }

  /** Which part of what was asked for has come or failed. */
  get loaded(): number {
    return this.#loading.size ? this.#settled / this.#loading.size : 0;
  }

  load(path: string): Promise<AssetContainer | undefined> {
    const known = this.#loading.get(path);
    if (known) return known;
    const loading = this.#fetch(path);
    this.#loading.set(path, loading);
    void loading.then(() => this.#settled++);
    return loading;
  }

  /** A line that breaks for a moment mustn't leave a hole in the room. */
  async #fetch(path: string): Promise<AssetContainer | undefined> {
    for (const wait of [1000, 4000, 15_000, 0]) {
      try {
        const container = await LoadAssetContainerAsync(publicAsset(path), this.#scene);
        if (!this.#isEnded) return container;
        container.dispose();
        return undefined;
      } catch (error) {
        if (this.#isEnded) return undefined;
        console.warn("[agent-office] a model didn't come:", path, error);
        if (wait) await new Promise((resolve) => void setTimeout(resolve, wait));
      }
    }
    this.#loading.delete(path);
    return undefined;
  }

  dispose(): void {
    this.#isEnded = true;
    for (const loading of this.#loading.values()) void loading.then((container) => container?.dispose());
    this.#loading.clear();
  }
}
