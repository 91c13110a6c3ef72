import type { AnimationGroup } from "@babylonjs/core/Animations/animationGroup.js";
import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { TOWN_OFFICE_ACTIONS } from "../../../activities/actions.ts";
import type { Point } from "../../../domain/geometry.ts";
import type { OfficeRenderBudget } from "../../../performance/render-budget.ts";
import type { SceneAssets } from "../assets.ts";
import { Matrix, RawTexture, Vector3, type Scene } from "../engine.ts";
import { sampledClip } from "./clips.ts";
import { EMBER_PLACE, HeldThings, type HeldThing, heldWith, placeOf, shapeOf } from "./held-things.ts";
import { STANDING_CLIP, supportedActions, tellingMoment } from "./motions.ts";
import { MOST_FIGURES, standsAt } from "./outfit.ts";
import { PoseMixer, type PoseBone, type PoseClip } from "./poses.ts";
import { Smoke } from "./smoke.ts";
import { newlyPosed, Posing, smooth, type Posed } from "./posing.ts";
import { dueForPose, type SampledFigure } from "./sampling.ts";
import { Wardrobe, type Worn } from "./wardrobe.ts";

const [ACTIONS, MORE_ACTIONS] = ["office-actions", "modular-extra-animations"].map(
  (name) => `models/agent-office/${name}.glb`,
) as [string, string];
/** From the joint of the neck to the crown. */
const HEAD_METRES = 0.24;
export interface FigureFrame extends Point {
  turn: number;
  clip: string;
  distance: number;
  /** While it appears: how large it is already. */
  scale?: number | undefined;
  /** What it has in the hands, where that doesn't follow from the clip. */
  holds?: readonly HeldThing[] | undefined;
  /** How far through its clip it is, where that follows what happens and not the clock. */
  share?: number | undefined;
  /** How fast its clip plays. */
  rate?: number | undefined;
}
/** A thing that nobody holds. */
export type LooseThing = readonly [HeldThing, Point];
type Joints = Readonly<Record<"left" | "right" | "chest", Matrix>>;
interface Figure extends SampledFigure, Posed {
  profileId: string;
  holds: readonly HeldThing[];
  /** Where its things were seen last in its own frame, and where they were when it began with something else. */
  things: ReadonlyMap<HeldThing, Matrix>;
  thingsBefore: ReadonlyMap<HeldThing, Matrix>;
  /** Where the joint below the head is, in the frame of the body's mesh. */
  head?: readonly [x: number, y: number, z: number];
  /** What things hang on, likewise. Only known of those who hold something. */
  joints?: Joints | undefined;
}

/** All residents at once. Their poses are rows of one texture, and who wears the same is drawn in one stroke. */
export class Crowd {
  readonly #scene: Scene;
  readonly #assets: Pick<SceneAssets, "load">;
  readonly #figures = new Map<string, Figure>();
  readonly #clips = new Map<string, PoseClip>();
  readonly #groups = new Map<string, AnimationGroup>();
  readonly #wardrobe: Wardrobe;
  readonly #held: HeldThings;
  readonly #smoke: Smoke;
  readonly #onAbilities: (abilities: ReadonlyMap<string, readonly string[]>) => void;
  #abilities = "";
  #actions: Promise<void> | undefined;
  #posing: Posing | undefined;
  #texture: RawTexture | undefined;
  #headIndex = 0;
  #holdingIndices: Readonly<Record<keyof Joints, number>> = { left: 0, right: 0, chest: 0 };
  #isDisposed = false;

  /** `onAbilities` hears what each figure can do, as a whole, whenever that changes. */
  constructor(
    scene: Scene,
    assets: Pick<SceneAssets, "load">,
    shadows: ShadowGenerator,
    onAbilities: (abilities: ReadonlyMap<string, readonly string[]>) => void = () => undefined,
  ) {
    this.#scene = scene;
    this.#assets = assets;
    this.#onAbilities = onAbilities;
    this.#held = new HeldThings(scene, shadows);
    this.#smoke = new Smoke(scene);
    this.#wardrobe = new Wardrobe(scene, assets, shadows, this.#posesFor, () => this.#tell());
  }

  /** Who is there, and what each looks like. Settles when they can be seen. */
  async setFigures(wanted: ReadonlyMap<string, string>): Promise<void> {
    for (const id of this.#figures.keys()) if (!wanted.has(id)) this.#figures.delete(id);
    const taken = new Set([...this.#figures.values()].map(({ row }) => row));
    for (const [id, profileId] of wanted) {
      const known = this.#figures.get(id);
      if (known) {
        known.profileId = profileId;
        continue;
      }
      let row = 0;
      while (taken.has(row)) row++;
      if (row >= MOST_FIGURES) break;
      taken.add(row);
      this.#figures.set(id, {
        ...newlyPosed(row, STANDING_CLIP),
        profileId,
        distance: 0,
        holds: [],
        things: new Map(),
        thingsBefore: new Map(),
      });
    }
    this.#tell();
    this.#actions ??= this.#learn(ACTIONS);
    void this.#learn(MORE_ACTIONS);
    await Promise.all([...new Set(wanted.values())].map((profileId) => this.#wardrobe.prepare(profileId)));
  }

  get isReady(): boolean {
    return this.#wardrobe.outfits.length > 0;
  }

  /** Where shadows are drawn only once, moving ones would stay behind. */
  setShadows(areWanted: boolean): void {
    this.#wardrobe.setShadows(areWanted);
  }

  /** It has something to wear. */
  isSeen(id: string): boolean {
    const figure = this.#figures.get(id);
    return figure !== undefined && this.#wardrobe.wornBy(figure.profileId) !== undefined;
  }

  /** How high a figure's head is over its feet. */
  headOf(id: string): number {
    const figure = this.#figures.get(id);
    const worn = figure && this.#wardrobe.wornBy(figure.profileId);
    if (!figure?.head || !worn?.profileId) return 1.64;
    return Vector3.TransformCoordinates(new Vector3(...figure.head), worn.outfit.home).y + HEAD_METRES;
  }

  /** How long a clip takes; undefined while nobody knows it. */
  secondsOf(clip: string): number | undefined {
    const group = this.#groups.get(clip);
    return group && (group.to - group.from) / group.targetedAnimations[0]!.animation.framePerSecond;
  }

  /** Poses that were really mixed. */
  get posesMixed(): number {
    return this.#posing?.mixed ?? 0;
  }

  get clipNames(): readonly string[] {
    return [...this.#groups.keys()];
  }

  /** Moves everybody to this moment. Whoever isn't named isn't seen. Without motion each pose is there at once. */
  draw(
    frames: ReadonlyMap<string, FigureFrame>,
    seconds: number,
    {
      budget,
      isStill = false,
      loose = [],
    }: { budget: OfficeRenderBudget; isStill?: boolean; loose?: readonly LooseThing[] },
  ): void {
    const isWatched = budget.nearAnimationFps > 0;
    const seen: { figure: Figure; worn: Worn; frame: FigureFrame }[] = [];
    for (const [id, figure] of this.#figures) {
      const frame = frames.get(id);
      const worn = frame && this.#wardrobe.wornBy(figure.profileId);
      if (!worn) continue;
      if (isWatched && frame.clip !== figure.clip) {
        figure.thingsBefore = figure.things;
        this.#posing?.change(figure, frame, isStill ? undefined : seconds);
      }
      const holds = frame.holds ?? heldWith(frame.clip);
      if (holds.length && !figure.joints) figure.isBusy = true;
      const share = frame.share ?? (isStill ? tellingMoment(frame.clip) : undefined);
      Object.assign(figure, { distance: frame.distance, share, rate: frame.rate, holds });
      if (frame.share !== undefined) figure.isBusy = true;
      seen.push({ figure, worn, frame });
    }
    const posed = seen.filter(({ worn }) => worn.profileId !== undefined).map(({ figure }) => figure);
    const due = isStill && isWatched ? posed.filter(({ isBusy }) => isBusy) : dueForPose(posed, budget, seconds);
    for (const figure of due) this.#pose(figure, isStill ? 0 : seconds);
    if (due.length && this.#posing) this.#texture?.update(this.#posing.poses);

    const { outfits } = this.#wardrobe;
    for (const outfit of outfits) outfit.begin();
    const held: [HeldThing, Matrix][] = loose.map(([thing, { x, y, z }]) => [thing, Matrix.Translation(x, y, z)]);
    for (const { figure, worn, frame } of seen) {
      const at = standsAt(frame);
      worn.outfit.place(at, figure.row);
      const { joints } = figure;
      if (!joints || !figure.holds.length || worn.profileId === undefined) {
        if (figure.things.size) figure.things = new Map();
        continue;
      }
      const { home } = worn.outfit;
      const holder = {
        left: joints.left.multiply(home),
        right: joints.right.multiply(home),
        chest: joints.chest.multiply(home),
        share: figure.at,
      };
      const things = new Map<HeldThing, Matrix>();
      for (const thing of figure.holds) {
        const shape = shapeOf(thing);
        const place = placeOf(thing, holder);
        const before = figure.left > 0 ? figure.thingsBefore.get(shape) : undefined;
        // Until the hands are where they take it, it would hang askew between them.
        if (!before && figure.left > 0.5) continue;
        const seenAt = before ? Matrix.DecomposeLerp(place, before, smooth(figure.left)) : place;
        things.set(shape, seenAt);
        held.push([shape, seenAt.multiply(at)]);
      }
      figure.things = things;
    }
    for (const outfit of outfits) outfit.finish();
    this.#held.draw(held);
    const embers = held.flatMap(([thing, place]) =>
      thing === "cigarette" ? [Vector3.TransformCoordinates(EMBER_PLACE, place)] : [],
    );
    this.#smoke.draw(embers, seconds, isStill);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#wardrobe.dispose();
    this.#held.dispose();
    this.#smoke.dispose();
    this.#texture?.dispose();
  }

  #pose(figure: Figure, seconds: number): void {
    if (!this.#posing?.pose(figure, seconds)) return;
    const { mixer } = this.#posing;
    figure.head = mixer.boneAt(this.#headIndex);
    const { left, right, chest } = this.#holdingIndices;
    const frameOf = (index: number) => inMetres(mixer.frameOf(index));
    figure.joints = figure.holds.length
      ? { left: frameOf(left), right: frameOf(right), chest: frameOf(chest) }
      : undefined;
  }

  async #learn(path: string): Promise<void> {
    const file = await this.#assets.load(path);
    for (const group of file?.animationGroups ?? []) this.#groups.set(group.name, group);
  }

  /** A clip becomes a table when somebody first needs it. */
  #clip(name: string): PoseClip | undefined {
    const known = this.#clips.get(name);
    if (known) return known;
    const group = this.#groups.get(name);
    // What hasn't come yet may still come.
    if (!group) return name === STANDING_CLIP ? undefined : this.#clip(STANDING_CLIP);
    const mixer = this.#posing?.mixer;
    if (!mixer) return undefined;
    const clip = mixer.withSoles(sampledClip(name, group, mixer.bones));
    this.#clips.set(name, clip);
    return clip;
  }

  /** All figures have the bones of the clips, in the same order; whoever hasn't can't take part. */
  readonly #posesFor = async (bones: readonly PoseBone[]): Promise<RawTexture | undefined> => {
    await this.#actions;
    if (this.#isDisposed) return undefined;
    const names = (of: readonly { name: string }[]) => of.map(({ name }) => name).join();
    if (this.#posing) return names(bones) === names(this.#posing.mixer.bones) ? this.#texture : undefined;
    const group = this.#groups.get(STANDING_CLIP);
    const moved = new Set(group?.targetedAnimations.map(({ target }) => (target as TransformNode).name));
    if (
      !moved.size ||
      bones.length < moved.size ||
      [...moved].some((name) => !bones.some((bone) => bone.name === name))
    )
      return undefined;
    this.#posing = new Posing(new PoseMixer(bones), MOST_FIGURES, (name) => this.#clip(name));
    const indexOf = (wanted: string) => bones.findIndex(({ name }) => name === wanted);
    this.#headIndex = indexOf("Head");
    this.#holdingIndices = { left: indexOf("LeftHand"), right: indexOf("RightHand"), chest: indexOf("Spine2") };
    const width = (bones.length + 1) * 4;
    const { poses } = this.#posing;
    this.#texture = RawTexture.CreateRGBATexture(poses, width, MOST_FIGURES, this.#scene, false, false, 1, 1);
    return this.#texture;
  };

  /** Says as a whole who can do what: however files overtake each other, the last word is true. */
  #tell(): void {
    const clips = new Set(this.#groups.keys());
    const abilities = new Map<string, readonly string[]>();
    for (const [id, { profileId }] of this.#figures) {
      const worn = this.#wardrobe.wornBy(profileId);
      if (worn?.profileId !== undefined) abilities.set(id, supportedActions(TOWN_OFFICE_ACTIONS, clips));
      else if (this.#wardrobe.isSettled(profileId)) abilities.set(id, []);
    }
    const key = JSON.stringify([...abilities]);
    if (key === this.#abilities) return;
    this.#abilities = key;
    this.#onAbilities(abilities);
  }
}

/** Things are built in metres, and bones count in centimetres. */
const hundredfold = Matrix.Scaling(100, 100, 100);
const inMetres = (frame: ArrayLike<number>): Matrix => hundredfold.multiply(Matrix.FromArray(frame));
