import type { AnimationGroup } from "@babylonjs/core/Animations/animationGroup.js";
import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { TOWN_OFFICE_ACTIONS } from "../../../activities/actions.ts";
import type { Point } from "../../../domain/geometry.ts";
import type { OfficeRenderBudget } from "../../../performance/render-budget.ts";
import type { SceneAssets } from "../assets.ts";
import { Matrix, RawTexture, Vector3, type Scene } from "../engine.ts";
import { sampledClip } from "./clips.ts";
import { ContactShadows } from "./contact-shadow.ts";
import { HeldThings, type HeldThing, heldWith, placeOf, shapeOf } from "./held-things.ts";
import { MOVING_CLIPS, STANDING_CLIP, supportedActions } from "./motions.ts";
import { MOST_FIGURES, standsAt } from "./outfit.ts";
import { POSE_FRAMES_PER_SECOND, PoseMixer, type PoseBone, type PoseClip } from "./poses.ts";
import { dueForPose, type SampledFigure } from "./sampling.ts";
import { Wardrobe, type Worn } from "./wardrobe.ts";

const [ACTIONS, MORE_ACTIONS] = ["office-actions", "modular-extra-animations"].map(
  (name) => `models/agent-office/${name}.glb`,
) as [string, string];
/** From one clip to the next: as long as the farthest joint needs at this speed, within these limits. */
const BLEND_METRES_PER_SECOND = 1.5;
const [SHORTEST_BLEND, LONGEST_BLEND] = [0.24, 0.9];
/** From the joint of the neck to the crown. */
const HEAD_METRES = 0.24;
/** Joints by which one sees how far two poses are apart. */
const EXTREMES = ["Head", "LeftHand", "RightHand", "LeftFoot", "RightFoot", "LeftLeg", "RightLeg", "Hips"];

export interface FigureFrame extends Point {
  turn: number;
  clip: string;
  distance: number;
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
interface Figure extends SampledFigure {
  row: number;
  profileId: string;
  clip: string;
  /** The pose from which it goes over to its clip, from then on, for so many seconds. */
  before: PoseClip | undefined;
  changedAt: number;
  blendSeconds: number;
  phase: number;
  share?: number | undefined;
  rate?: number | undefined;
  holds: readonly HeldThing[];
  /** Where its things were seen last in its own frame, and where they were when it began with something else. */
  things: ReadonlyMap<HeldThing, Matrix>;
  thingsBefore: ReadonlyMap<HeldThing, Matrix>;
  /** How much is left of the pose from before. */
  left: number;
  /** How far through its clip it was seen last. */
  at: number;
  /** Where the joint below the head is, in the frame of the body's mesh. */
  head?: readonly [x: number, y: number, z: number];
  /** What things hang on, likewise. Only known of those who hold something. */
  joints?: Joints | undefined;
}

/** All residents at once. Their poses are rows of one texture, and who wears the same is drawn in one stroke. */
export class Crowd {
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #figures = new Map<string, Figure>();
  readonly #clips = new Map<string, PoseClip>();
  readonly #groups = new Map<string, AnimationGroup>();
  readonly #wardrobe: Wardrobe;
  readonly #held: HeldThings;
  readonly #onAbilities: (abilities: ReadonlyMap<string, readonly string[]>) => void;
  #abilities = "";
  #actions: Promise<void> | undefined;
  #mixer: PoseMixer | undefined;
  #poses: Float32Array = new Float32Array();
  #texture: RawTexture | undefined;
  #contact: ContactShadows | undefined;
  #joints: readonly number[] = [];
  #headIndex = 0;
  #holdingIndices: Readonly<Record<keyof Joints, number>> = { left: 0, right: 0, chest: 0 };
  #isDisposed = false;
  /** Poses that were really mixed. */
  posesMixed = 0;

  /** `onAbilities` hears what each figure can do, as a whole, whenever that changes. */
  constructor(
    scene: Scene,
    assets: SceneAssets,
    shadows: ShadowGenerator,
    onAbilities: (abilities: ReadonlyMap<string, readonly string[]>) => void = () => undefined,
  ) {
    this.#scene = scene;
    this.#assets = assets;
    this.#onAbilities = onAbilities;
    this.#held = new HeldThings(scene, shadows);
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
        row,
        profileId,
        clip: STANDING_CLIP,
        before: undefined,
        changedAt: -Infinity,
        blendSeconds: 0,
        // The same person is always at the same point of a breath.
        phase: (row * 0.377) % 1,
        holds: [],
        things: new Map(),
        thingsBefore: new Map(),
        left: 0,
        at: 0,
        distance: 0,
        isBusy: true,
        posedAt: -Infinity,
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
    this.#contact?.dispose();
    this.#contact = areWanted ? undefined : new ContactShadows(this.#scene);
    this.#wardrobe.setShadows(areWanted);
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
    const seen: { figure: Figure; worn: Worn; frame: FigureFrame }[] = [];
    for (const [id, figure] of this.#figures) {
      const frame = frames.get(id);
      const worn = frame && this.#wardrobe.wornBy(figure.profileId);
      if (!worn) continue;
      if (frame.clip !== figure.clip) this.#change(figure, frame, isStill ? undefined : seconds);
      const holds = frame.holds ?? heldWith(frame.clip);
      if (holds.length && !figure.joints) figure.isBusy = true;
      Object.assign(figure, { distance: frame.distance, share: frame.share, rate: frame.rate, holds });
      if (frame.share !== undefined) figure.isBusy = true;
      seen.push({ figure, worn, frame });
    }
    const posed = seen.filter(({ worn }) => worn.profileId !== undefined).map(({ figure }) => figure);
    const due =
      isStill && budget.nearAnimationFps > 0
        ? posed.filter(({ isBusy }) => isBusy)
        : dueForPose(posed, budget, seconds);
    for (const figure of due) this.#pose(figure, isStill ? 0 : seconds);
    if (due.length) this.#texture?.update(this.#poses);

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
        const seenAt = before ? Matrix.DecomposeLerp(place, before, smooth(figure.left)) : place;
        things.set(shape, seenAt);
        held.push([shape, seenAt.multiply(at)]);
      }
      figure.things = things;
    }
    for (const outfit of outfits) outfit.finish();
    this.#contact?.place([...frames.values()]);
    this.#held.draw(held);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#wardrobe.dispose();
    this.#held.dispose();
    this.#texture?.dispose();
    this.#contact?.dispose();
  }

  /** What was seen last is held and fades into the new clip, also when that one comes in the middle of a change. */
  #change(figure: Figure, { clip, share, rate }: FigureFrame, seconds: number | undefined): void {
    const mixer = this.#mixer;
    const wasSeen = mixer !== undefined && figure.posedAt > -Infinity;
    if (seconds === undefined || !wasSeen) {
      Object.assign(figure, { clip, before: undefined, changedAt: -Infinity, blendSeconds: 0, isBusy: true });
      return;
    }
    figure.thingsBefore = figure.things;
    const places = () => this.#joints.map((joint) => mixer.boneAt(joint));
    this.#mix(figure, figure.posedAt);
    const [before, from] = [mixer.held(), places()];
    Object.assign(figure, { clip, share, rate, before: undefined, changedAt: seconds, isBusy: true });
    this.#mix(figure, seconds);
    const farthest = Math.max(
      ...places().map(([x, y, z], index) => Math.hypot(x - from[index]![0], y - from[index]![1], z - from[index]![2])),
    );
    // Bones are counted in centimetres.
    const needed = farthest / 100 / BLEND_METRES_PER_SECOND;
    Object.assign(figure, { before, blendSeconds: Math.min(LONGEST_BLEND, Math.max(SHORTEST_BLEND, needed)) });
  }

  #pose(figure: Figure, seconds: number): void {
    const left = this.#mix(figure, seconds);
    if (left === undefined) return;
    figure.left = left;
    const mixer = this.#mixer!;
    if (left === 0) figure.before = undefined;
    Object.assign(figure, { posedAt: seconds, isBusy: left > 0 || MOVING_CLIPS.has(figure.clip) });
    figure.head = mixer.boneAt(this.#headIndex);
    const { left: leftHand, right, chest } = this.#holdingIndices;
    figure.joints = figure.holds.length
      ? {
          left: inMetres(mixer.frameOf(leftHand)),
          right: inMetres(mixer.frameOf(right)),
          chest: inMetres(mixer.frameOf(chest)),
        }
      : undefined;
  }

  /** Writes a figure's row. Answers how much is left of the pose from before. */
  #mix(figure: Figure, seconds: number): number | undefined {
    const { row, clip, before, changedAt, blendSeconds, share, rate = 1, phase } = figure;
    const mixer = this.#mixer;
    const now = this.#clip(clip);
    if (!mixer || !now) return undefined;
    const left = before ? 1 - Math.min(1, Math.max(0, (seconds - changedAt) / blendSeconds)) : 0;
    const frame =
      share === undefined
        ? ((seconds * rate + phase * 7) * POSE_FRAMES_PER_SECOND) % now.frames
        : Math.min(now.frames - 1, share * now.frames);
    const stride = (mixer.bones.length + 1) * 16;
    mixer.write(now, frame, before ?? now, 0, smooth(left), this.#poses, row * stride);
    figure.at = frame / now.frames;
    this.posesMixed++;
    return left;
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
    if (!this.#mixer) return undefined;
    const clip = this.#mixer.withSoles(sampledClip(name, group, this.#mixer.bones));
    this.#clips.set(name, clip);
    return clip;
  }

  /** All figures have the bones of the clips, in the same order; whoever hasn't can't take part. */
  readonly #posesFor = async (bones: readonly PoseBone[]): Promise<RawTexture | undefined> => {
    await this.#actions;
    if (this.#isDisposed) return undefined;
    const names = (of: readonly { name: string }[]) => of.map(({ name }) => name).join();
    if (this.#mixer) return names(bones) === names(this.#mixer.bones) ? this.#texture : undefined;
    const [group] = this.#groups.values();
    const moved = new Set(group?.targetedAnimations.map(({ target }) => (target as TransformNode).name));
    if (
      !moved.size ||
      bones.length < moved.size ||
      [...moved].some((name) => !bones.some((bone) => bone.name === name))
    )
      return undefined;
    this.#mixer = new PoseMixer(bones);
    const indexOf = (wanted: string) => bones.findIndex(({ name }) => name === wanted);
    this.#joints = EXTREMES.map(indexOf);
    this.#headIndex = indexOf("Head");
    this.#holdingIndices = { left: indexOf("LeftHand"), right: indexOf("RightHand"), chest: indexOf("Spine2") };
    const width = (bones.length + 1) * 4;
    this.#poses = new Float32Array(width * 4 * MOST_FIGURES);
    this.#texture = RawTexture.CreateRGBATexture(this.#poses, width, MOST_FIGURES, this.#scene, false, false, 1, 1);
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

const smooth = (share: number) => share * share * (3 - 2 * share);

/** Things are built in metres, and bones count in centimetres. */
const hundredfold = Matrix.Scaling(100, 100, 100);
const inMetres = (frame: ArrayLike<number>): Matrix => hundredfold.multiply(Matrix.FromArray(frame));
