import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { officeCharacterCandidates, officeCharacterModelPath } from "../../../domain/character-profiles.ts";
import type { SceneAssets } from "../assets.ts";
import type { RawTexture, Scene } from "../engine.ts";
import { afterQuietTime } from "../quiet-time.ts";
import { bonesOf } from "./clips.ts";
import { bodyOf, Outfit, plainBody } from "./outfit.ts";
import type { PoseBone } from "./poses.ts";

/** After this time the next file is fetched as well, and nobody waits any longer to see the office. */
const LATE_MS = 6000;
/** So often somebody who can't have the own clothes asks for them again. */
const AGAIN_MS = 60_000;

type FigureFiles = Pick<SceneAssets, "load"> & Partial<Pick<SceneAssets, "detail" | "soon">>;

export interface Worn {
  outfit: Outfit;
  /** Undefined for the plain body. */
  profileId: string | undefined;
}

/** All figure files. Whoever's own is missing, late or damaged wears the next one, at last the plain body. */
export class Wardrobe {
  readonly #scene: Scene;
  readonly #assets: FigureFiles;
  readonly #shadows: ShadowGenerator;
  readonly #posesFor: (bones: readonly PoseBone[]) => Promise<RawTexture | undefined>;
  readonly #onChange: () => void;
  readonly #outfits = new Map<string, Outfit>();
  readonly #dressing = new Map<string, Promise<void>>();
  /** Since when somebody waits for a file, by profile. */
  readonly #wantedAt = new Map<string, number>();
  readonly #settled = new Set<string>();
  /** Files that can't be had, or can't move. */
  readonly #missing = new Set<string>();
  #plain: Outfit | undefined;
  #hasShadows = true;
  #isDisposed = false;

  /** `posesFor` gives the poses for figures with these bones, or nothing when they aren't those of everybody. */
  constructor(
    scene: Scene,
    assets: FigureFiles,
    shadows: ShadowGenerator,
    posesFor: (bones: readonly PoseBone[]) => Promise<RawTexture | undefined>,
    onChange: () => void,
  ) {
    this.#scene = scene;
    this.#assets = assets;
    this.#shadows = shadows;
    this.#posesFor = posesFor;
    this.#onChange = onChange;
  }

  /** What a profile's wearer is seen in now. Undefined as long as the own clothes, or others, may still come. */
  wornBy(profileId: string): Worn | undefined {
    const own = this.#outfits.get(profileId);
    if (own) return { outfit: own, profileId };
    if (!this.#settled.has(profileId)) return undefined;
    const candidates = officeCharacterCandidates(profileId);
    for (const candidate of candidates) {
      const outfit = this.#outfits.get(candidate);
      if (outfit) return { outfit, profileId: candidate };
    }
    if (!candidates.every((candidate) => this.#missing.has(candidate))) return undefined;
    this.#plain ??= this.#keep(new Outfit(plainBody(this.#scene), this.#shadows));
    return { outfit: this.#plain, profileId: undefined };
  }
  /** Nothing better can be expected soon. */
  isSettled(profileId: string): boolean {
    return this.#settled.has(profileId);
  }

  /** Settles when somebody with this profile can be seen, or when it takes too long. */
  async prepare(profileId: string): Promise<void> {
    const now = performance.now();
    const wantedAt = this.#wantedAt.get(profileId);
    if (wantedAt !== undefined && (this.#outfits.has(profileId) || now - wantedAt < AGAIN_MS)) return;
    this.#wantedAt.set(profileId, now);
    if (wantedAt === undefined) await orLate(this.#clothe(profileId));
    else void this.#dress(profileId);
  }

  async #clothe(profileId: string): Promise<void> {
    for (const candidate of officeCharacterCandidates(profileId)) {
      await orLate(this.#dress(candidate), this.#misses(candidate));
      if (this.#isDisposed || this.#outfits.has(candidate)) break;
    }
    this.#settled.add(profileId);
    this.#onChange();
  }
  /** Settles as soon as a file is known to be missing or damaged: it is tried again, but others needn't wait. */
  async #misses(profileId: string): Promise<void> {
    const container = await this.#assets.soon?.(officeCharacterModelPath(profileId));
    if (container || !this.#assets.soon) await new Promise(() => undefined);
  }

  get outfits(): readonly Outfit[] {
    return [...this.#outfits.values(), ...(this.#plain ? [this.#plain] : [])];
  }

  setShadows(areWanted: boolean): void {
    this.#hasShadows = areWanted;
    for (const outfit of this.outfits) outfit.setShadows(areWanted);
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const outfit of this.outfits) outfit.dispose();
    this.#outfits.clear();
  }

  #dress(profileId: string): Promise<void> {
    const known = this.#dressing.get(profileId);
    if (known) return known;
    const dressing = this.#load(profileId).finally(() => {
      if (!this.#outfits.has(profileId)) this.#dressing.delete(profileId);
    });
    this.#dressing.set(profileId, dressing);
    return dressing;
  }

  async #load(profileId: string): Promise<void> {
    const container = await this.#assets.load(officeCharacterModelPath(profileId));
    if (this.#isDisposed) return;
    this.#missing.add(profileId);
    if (!container) return;
    const body = bodyOf(container);
    const poses = body && (await this.#posesFor(bonesOf(container)));
    if (this.#isDisposed) return;
    if (!poses) {
      console.warn("[agent-office] a figure can't move:", profileId);
      return;
    }
    this.#missing.delete(profileId);
    container.addAllToScene();
    for (const group of container.animationGroups) group.stop();
    this.#outfits.set(profileId, this.#keep(new Outfit(body, this.#shadows, poses)));
    this.#assets.detail?.add(body, body, "people");
    this.#onChange();
  }

  #keep(outfit: Outfit): Outfit {
    if (!this.#hasShadows) outfit.setShadows(false);
    return outfit;
  }
}

async function orLate(...work: Promise<void>[]): Promise<void> {
  const { promise: late, resolve } = Promise.withResolvers<void>();
  const endWait = afterQuietTime(LATE_MS, resolve);
  await Promise.race([...work, late]);
  endWait();
}
