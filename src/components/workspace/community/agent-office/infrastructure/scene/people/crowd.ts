import type { AnimationGroup } from "@babylonjs/core/Animations/animationGroup.js";
import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { DEFAULT_OFFICE_CHARACTER_PROFILE_ID, officeCharacterModelPath } from "../../../domain/character-profiles.ts";
import type { Point } from "../../../domain/geometry.ts";
import { illustrate } from "../../look/ink.ts";
import type { SceneAssets } from "../assets.ts";
import {
  BakedVertexAnimationManager,
  Matrix,
  Mesh,
  Quaternion,
  RawTexture,
  Vector3,
  type PBRMaterial,
  type Scene,
} from "../engine.ts";
import type { OfficeRenderBudget } from "../../../performance/render-budget.ts";
import { HeldThings, isHeld, type Holder } from "./held-things.ts";
import { MOVING_CLIPS, STANDING_CLIP } from "./motions.ts";
import { POSE_FRAMES_PER_SECOND, PoseMixer, type PoseBone, type PoseClip } from "./poses.ts";
import { ContactShadows } from "./contact-shadow.ts";
import { dueForPose, type SampledFigure } from "./sampling.ts";

const CLIP_FILES = ["office-actions", "modular-extra-animations"].map((name) => `models/agent-office/${name}.glb`);
const BLEND_SECONDS = 0.28;
const MOST_FIGURES = 128;
/** From the joint of the neck to the crown. */
const HEAD_METRES = 0.24;

export interface FigureFrame extends Point {
  turn: number;
  clip: string;
  distance: number;
  /** How far through its clip it is, where that follows what happens and not the clock. */
  share?: number | undefined;
  /** How fast its clip plays. */
  rate?: number | undefined;
}
interface Figure extends SampledFigure {
  row: number;
  profileId: string;
  clip: string;
  before: string;
  changedAt: number;
  phase: number;
  share?: number | undefined;
  rate?: number | undefined;
  /** Where the joint below the head is, in the frame of the body's mesh. */
  head?: readonly [number, number, number];
  /** The middles of both hands, likewise. */
  hands?: readonly [left: readonly [number, number, number], right: readonly [number, number, number]];
}
interface Wardrobe {
  mesh: Mesh;
  home: Matrix;
  back: Matrix;
  matrices: Float32Array;
  rows: Float32Array;
}

/** All residents at once. Their poses are rows of one texture, and who wears the same is drawn in one stroke. */
export class Crowd {
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #shadows: ShadowGenerator;
  readonly #figures = new Map<string, Figure>();
  readonly #wardrobes = new Map<string, Wardrobe>();
  readonly #clips = new Map<string, PoseClip>();
  #groups = new Map<string, AnimationGroup>();
  #mixer: PoseMixer | undefined;
  #poses: Float32Array = new Float32Array();
  #texture: RawTexture | undefined;
  #contact: ContactShadows | undefined;
  #headIndex = 0;
  #handIndices: readonly [left: number, right: number] = [0, 0];
  readonly #held: HeldThings;
  #isDisposed = false;

  constructor(scene: Scene, assets: SceneAssets, shadows: ShadowGenerator) {
    this.#scene = scene;
    this.#assets = assets;
    this.#shadows = shadows;
    this.#held = new HeldThings(scene, shadows);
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
      // The same person is always at the same point of a breath.
      const phase = (row * 0.377) % 1;
      const clips = { clip: STANDING_CLIP, before: STANDING_CLIP, changedAt: -1 };
      this.#figures.set(id, { row, profileId, ...clips, phase, distance: 0, isBusy: true, posedAt: -Infinity });
    }
    await this.#loadClips();
    await Promise.all([...new Set(wanted.values())].map((profileId) => this.#dress(profileId)));
  }

  get isReady(): boolean {
    return this.#wardrobes.size > 0;
  }

  /** Where shadows are drawn only once, moving ones would stay behind. */
  setShadows(areWanted: boolean): void {
    this.#contact?.dispose();
    this.#contact = areWanted ? undefined : new ContactShadows(this.#scene);
    for (const { mesh } of this.#wardrobes.values())
      if (areWanted) this.#shadows.addShadowCaster(mesh, false);
      else this.#shadows.removeShadowCaster(mesh, false);
  }

  /** How high a figure's head is over its feet. */
  headOf(id: string): number {
    const figure = this.#figures.get(id);
    const home = figure && this.#wardrobes.get(figure.profileId)?.home;
    if (!figure?.head || !home) return 1.64;
    return Vector3.TransformCoordinates(new Vector3(...figure.head), home).y + HEAD_METRES;
  }

  /** Moves everybody to this moment. Whoever isn't named isn't seen. Without motion each pose is there at once. */
  draw(
    frames: ReadonlyMap<string, FigureFrame>,
    seconds: number,
    { budget, isStill = false }: { budget: OfficeRenderBudget; isStill?: boolean },
  ): void {
    if (!this.#mixer || !this.#texture) return;
    const count = new Map<Wardrobe, number>();
    const seen: Figure[] = [];
    const holders: [Figure, Wardrobe, FigureFrame][] = [];
    for (const [id, figure] of this.#figures) {
      const frame = frames.get(id);
      const wardrobe =
        this.#wardrobes.get(figure.profileId) ?? this.#wardrobes.get(DEFAULT_OFFICE_CHARACTER_PROFILE_ID);
      if (!frame || !wardrobe) continue;
      if (frame.clip !== figure.clip)
        Object.assign(figure, {
          before: figure.clip,
          clip: frame.clip,
          changedAt: isStill ? -1 : seconds,
          isBusy: true,
        });
      Object.assign(figure, { distance: frame.distance, share: frame.share, rate: frame.rate });
      if (frame.share !== undefined) figure.isBusy = true;
      seen.push(figure);
      if (isHeld(frame.clip)) holders.push([figure, wardrobe, frame]);
      const index = count.get(wardrobe) ?? 0;
      count.set(wardrobe, index + 1);
      placed(wardrobe, frame).copyToArray(wardrobe.matrices, index * 16);
      wardrobe.rows.set([figure.row, figure.row, 0, 0], index * 4);
    }
    const due = isStill ? seen.filter(({ isBusy }) => isBusy) : dueForPose(seen, budget, seconds);
    for (const figure of due) this.#pose(figure, isStill ? 0 : seconds);
    if (due.length) this.#texture.update(this.#poses);
    this.#contact?.place([...frames.values()]);
    this.#held.draw(holders.flatMap(([figure, { home }, frame]) => holding(figure, home, frame)));
    for (const wardrobe of this.#wardrobes.values()) {
      const { mesh } = wardrobe;
      const drawn = count.get(wardrobe) ?? 0;
      mesh.setEnabled(drawn > 0);
      mesh.thinInstanceCount = drawn;
      mesh.thinInstanceBufferUpdated("matrix");
      mesh.thinInstanceBufferUpdated("bakedVertexAnimationSettingsInstanced");
    }
  }

  #pose(figure: Figure, seconds: number): void {
    const mixer = this.#mixer!;
    const [now, before] = [this.#clip(figure.clip), this.#clip(figure.before)];
    if (!now || !before) return;
    const left = figure.changedAt < 0 ? 0 : 1 - Math.min(1, (seconds - figure.changedAt) / BLEND_SECONDS);
    const { share, rate = 1, phase } = figure;
    const at = (clip: PoseClip) =>
      share === undefined
        ? ((seconds * rate + phase * 7) * POSE_FRAMES_PER_SECOND) % clip.frames
        : Math.min(clip.frames - 1, share * clip.frames);
    const stride = (mixer.bones.length + 1) * 16;
    mixer.write(now, at(now), before, at(before), left * left * (3 - 2 * left), this.#poses, figure.row * stride);
    Object.assign(figure, { posedAt: seconds, isBusy: left > 0 || MOVING_CLIPS.has(figure.clip) });
    figure.head = mixer.boneAt(this.#headIndex);
    if (isHeld(figure.clip)) figure.hands = [mixer.boneAt(this.#handIndices[0]), mixer.boneAt(this.#handIndices[1])];
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const { mesh } of this.#wardrobes.values()) {
      this.#shadows.removeShadowCaster(mesh, false);
      mesh.bakedVertexAnimationManager = null;
      mesh.dispose();
    }
    this.#wardrobes.clear();
    this.#held.dispose();
    this.#texture?.dispose();
    this.#contact?.dispose();
  }

  async #loadClips(): Promise<void> {
    if (this.#groups.size) return;
    const files = await Promise.all(CLIP_FILES.map((path) => this.#assets.load(path)));
    this.#groups = new Map(files.flatMap((file) => file?.animationGroups ?? []).map((group) => [group.name, group]));
  }

  /** A clip becomes a table when somebody first needs it. */
  #clip(name: string): PoseClip | undefined {
    const known = this.#clips.get(name);
    if (known) return known;
    const group = this.#groups.get(name) ?? this.#groups.get(STANDING_CLIP);
    if (!group || !this.#mixer) return undefined;
    const clip = sampled(name, group, this.#mixer.bones);
    this.#clips.set(name, clip);
    return clip;
  }

  async #dress(profileId: string): Promise<void> {
    if (this.#wardrobes.has(profileId)) return;
    const container = await this.#assets.load(officeCharacterModelPath(profileId));
    if (this.#isDisposed || this.#wardrobes.has(profileId)) return;
    const source = container?.meshes.find((mesh): mesh is Mesh => mesh instanceof Mesh && mesh.skeleton !== null);
    if (!container || !source) {
      if (profileId !== DEFAULT_OFFICE_CHARACTER_PROFILE_ID) await this.#dress(DEFAULT_OFFICE_CHARACTER_PROFILE_ID);
      return;
    }
    this.#mixer ??= new PoseMixer(bonesOf(container));
    const indexOf = (wanted: string) => this.#mixer!.bones.findIndex(({ name }) => name === wanted);
    this.#headIndex = indexOf("Head");
    this.#handIndices = [indexOf("LeftHandMiddle1"), indexOf("RightHandMiddle1")];
    const width = (this.#mixer.bones.length + 1) * 4;
    if (!this.#texture) {
      this.#poses = new Float32Array(width * 4 * MOST_FIGURES);
      this.#texture = RawTexture.CreateRGBATexture(this.#poses, width, MOST_FIGURES, this.#scene, false, false, 1, 1);
    }
    container.addAllToScene();
    for (const group of container.animationGroups) group.stop();
    const manager = new BakedVertexAnimationManager(this.#scene);
    manager.texture = this.#texture;
    manager.time = 0;
    source.bakedVertexAnimationManager = manager;
    const [matrices, rows] = [new Float32Array(MOST_FIGURES * 16), new Float32Array(MOST_FIGURES * 4)];
    const home = source.computeWorldMatrix(true).clone();
    const back = Matrix.Invert(home);
    source.thinInstanceSetBuffer("matrix", matrices, 16, false);
    source.thinInstanceRegisterAttribute("bakedVertexAnimationSettingsInstanced", 4);
    source.thinInstanceSetBuffer("bakedVertexAnimationSettingsInstanced", rows, 4, false);
    source.thinInstanceCount = 0;
    Object.assign(source, { alwaysSelectAsActiveMesh: true, receiveShadows: true, isPickable: false });
    // Shadows are cut at the bounds of what throws them: the whole town, said once.
    const corner = (x: number, y: number, z: number) => Vector3.TransformCoordinates(new Vector3(x, y, z), back);
    const [low, high] = [corner(-80, 0, -80), corner(80, 3, 80)];
    source.doNotSyncBoundingInfo = true;
    source.buildBoundingInfo(Vector3.Minimize(low, high), Vector3.Maximize(low, high), home);
    const material = source.material as PBRMaterial;
    Object.assign(material, { environmentIntensity: 0.42, maxSimultaneousLights: 7 });
    illustrate(material);
    this.#assets.detail.add(source);
    this.#shadows.addShadowCaster(source, false);
    this.#wardrobes.set(profileId, { mesh: source, home, back, matrices, rows });
  }
}

const upright = Quaternion.Identity();
const standsAt = Matrix.Identity();
const one = Vector3.One();
const place = Vector3.Zero();
/** Where somebody stands, as the mesh of what they wear wants it. */
function placed({ home, back }: Wardrobe, { x, y, z, turn }: FigureFrame): Matrix {
  Quaternion.RotationAxisToRef(Vector3.UpReadOnly, turn, upright);
  Matrix.ComposeToRef(one, upright, place.set(x, y, z), standsAt);
  return home.multiply(standsAt).multiply(back);
}

/** What somebody has in the hands, once the hands are where the clip wants them. */
function holding({ clip, hands }: Figure, home: Matrix, { x, y, z, turn }: FigureFrame): Holder[] {
  if (!hands) return [];
  Quaternion.RotationAxisToRef(Vector3.UpReadOnly, turn, upright);
  Matrix.ComposeToRef(one, upright, place.set(x, y, z), standsAt);
  const inWorld = home.multiply(standsAt);
  const [left, right] = hands.map((hand) => Vector3.TransformCoordinates(new Vector3(...hand), inWorld)) as [
    Vector3,
    Vector3,
  ];
  return [{ clip, left, right, turn }];
}

function bonesOf({ skeletons }: AssetContainer): PoseBone[] {
  const { bones } = skeletons[0]!;
  return bones.map((bone) => {
    const node = bone.getTransformNode() as TransformNode;
    const parent = bone.getParent();
    return {
      name: node.name,
      parent: parent ? bones.indexOf(parent) : -1,
      place: node.position.asArray(),
      inverse: bone.getAbsoluteInverseBindMatrix().toArray(),
    };
  });
}

function sampled(name: string, group: AnimationGroup, bones: readonly PoseBone[]): PoseClip {
  const tracks = new Map(
    group.targetedAnimations.map(({ animation, target }) => [
      `${(target as TransformNode).name}:${animation.targetProperty}`,
      animation,
    ]),
  );
  const perSecond = group.targetedAnimations[0]!.animation.framePerSecond;
  const frames = Math.max(1, Math.round(((group.to - group.from) / perSecond) * POSE_FRAMES_PER_SECOND));
  const rotations = new Float32Array(frames * bones.length * 4);
  const hips = new Float32Array(frames * 3);
  const hipsTrack = tracks.get(`${bones[0]!.name}:position`);
  for (let frame = 0; frame < frames; frame++) {
    const at = group.from + ((group.to - group.from) * frame) / frames;
    for (const [index, bone] of bones.entries()) {
      const track = tracks.get(`${bone.name}:rotationQuaternion`);
      const turn = track ? (track.evaluate(at) as Quaternion).asArray() : [0, 0, 0, 1];
      rotations.set(turn, (frame * bones.length + index) * 4);
    }
    hips.set(hipsTrack ? (hipsTrack.evaluate(at) as Vector3).asArray() : bones[0]!.place, frame * 3);
  }
  return { name, frames, rotations, hips };
}
