import type { Animation } from "@babylonjs/core/Animations/animation.js";
import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import type { AnimalFrame } from "../../animals/animal-life.ts";
import type { SceneAssets } from "./assets.ts";
import { lent } from "./copies.ts";
import { Mesh, Quaternion, Vector3, type PBRMaterial, type Scene } from "./engine.ts";
import { tune } from "./world.ts";

const CAT = "models/agent-office/cat.glb";
const MODELS = { dog: "models/agent-office/animals/shiba-inu.glb", cat: CAT, stray: CAT } as const;
type AnimalId = AnimalFrame["id"];
const BLEND_SECONDS = 0.35;
/** Radians a second. */
const TURNING = 5;

interface Clip {
  from: number;
  seconds: number;
  perSecond: number;
  tracks: readonly { animation: Animation; part: "position" | "rotationQuaternion"; bone: TransformNode }[];
}
interface Body {
  root: TransformNode;
  meshes: Mesh[];
  clips: ReadonlyMap<string, Clip>;
  clip: string;
  changedAt: number;
  seenAt: number;
  end: () => void;
}

/** The animals that live here, each with bones of its own. */
export class AnimalPicture {
  readonly #scene: Scene;
  readonly #assets: SceneAssets;
  readonly #shadows: ShadowGenerator;
  readonly #bodies = new Map<AnimalId, Body>();
  #hasShadows = true;
  #isDisposed = false;

  constructor(scene: Scene, assets: SceneAssets, shadows: ShadowGenerator) {
    this.#scene = scene;
    this.#assets = assets;
    this.#shadows = shadows;
    for (const id of ["dog", "cat", "stray"] as const) void this.#bring(id);
  }

  async #bring(id: AnimalId): Promise<void> {
    const container = await this.#assets.load(MODELS[id]);
    if (!container || this.#isDisposed) return;
    const { rootNodes, animationGroups, skeletons } = container.instantiateModelsToScene((name) => name, false, {
      doNotInstantiate: true,
    });
    const root = new TransformNode(`town-${id}`, this.#scene);
    const meshes: Mesh[] = [];
    for (const node of rootNodes) {
      node.parent = root;
      for (const mesh of node.getChildMeshes()) if (mesh instanceof Mesh && mesh.getTotalVertices()) meshes.push(mesh);
    }
    for (const mesh of meshes) {
      lent(mesh, mesh.material as PBRMaterial, this.#assets, tune);
      Object.assign(mesh, { receiveShadows: true, alwaysSelectAsActiveMesh: true, isPickable: false });
      if (this.#hasShadows) this.#shadows.addShadowCaster(mesh, false);
    }
    const clips = new Map(
      animationGroups.map((group): [string, Clip] => {
        const perSecond = group.targetedAnimations[0]!.animation.framePerSecond;
        const tracks = group.targetedAnimations.map(({ animation, target }) => ({
          animation,
          part: animation.targetProperty as "position" | "rotationQuaternion",
          bone: target as TransformNode,
        }));
        return [group.name, { from: group.from, seconds: (group.to - group.from) / perSecond, perSecond, tracks }];
      }),
    );
    const end = () => {
      for (const group of animationGroups) group.dispose();
      for (const mesh of meshes) this.#shadows.removeShadowCaster(mesh, false);
      root.dispose();
      for (const skeleton of skeletons) skeleton.dispose();
    };
    root.setEnabled(false);
    this.#bodies.set(id, { root, meshes, clips, clip: "", changedAt: -Infinity, seenAt: 0, end });
  }

  has(id: AnimalId): boolean {
    return this.#bodies.has(id);
  }

  draw(frames: readonly AnimalFrame[], seconds: number, isStill: boolean): void {
    for (const [id, body] of this.#bodies) {
      const frame = frames.find((one) => one.id === id);
      const wasSeen = body.root.isEnabled();
      body.root.setEnabled(frame !== undefined);
      if (!frame) continue;
      const { x, y, z, turn, clip, rate, size = 1 } = frame;
      const passed = Math.max(0, seconds - body.seenAt);
      const { root } = body;
      root.position.set(x, y, z);
      root.scaling.setAll(size);
      // Nobody turns on the spot in a moment.
      const aside = Math.atan2(Math.sin(turn - root.rotation.y), Math.cos(turn - root.rotation.y));
      const most = wasSeen && !isStill ? TURNING * passed : Math.PI;
      root.rotation.y += Math.sign(aside) * Math.min(Math.abs(aside), most);
      if (clip !== body.clip) {
        body.changedAt = body.clip && !isStill ? seconds : -Infinity;
        body.clip = clip;
      }
      pose(body, isStill ? 0 : seconds * rate, seconds, passed);
      body.seenAt = seconds;
    }
  }

  /** Where shadows are drawn only once, moving ones would stay behind. */
  setShadows(areWanted: boolean): void {
    this.#hasShadows = areWanted;
    for (const mesh of [...this.#bodies.values()].flatMap(({ meshes }) => meshes))
      if (areWanted) this.#shadows.addShadowCaster(mesh, false);
      else this.#shadows.removeShadowCaster(mesh, false);
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const { end } of this.#bodies.values()) end();
    this.#bodies.clear();
  }
}

function pose({ clips, clip, changedAt }: Body, at: number, seconds: number, passed: number): void {
  const shown = clips.get(clip);
  if (!shown) return;
  const frame = shown.from + (at % shown.seconds) * shown.perSecond;
  // What is left of the change is shared out among the frames until its end.
  const left = BLEND_SECONDS - (seconds - changedAt);
  const share = left > 0 ? Math.min(1, passed / (passed + left)) : 1;
  for (const { animation, part, bone } of shown.tracks) {
    const value = animation.evaluate(frame) as Quaternion | Vector3;
    if (part === "position") Vector3.LerpToRef(bone.position, value as Vector3, share, bone.position);
    else {
      const own = (bone.rotationQuaternion ??= Quaternion.Identity());
      Quaternion.SlerpToRef(own, value as Quaternion, share, own);
    }
  }
}
