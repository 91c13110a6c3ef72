import type { AnimationGroup } from "@babylonjs/core/Animations/animationGroup.js";
import type { AssetContainer } from "@babylonjs/core/assetContainer.js";
import type { Quaternion, Vector3 } from "@babylonjs/core/Maths/math.vector.js";
import type { TransformNode } from "@babylonjs/core/Meshes/transformNode.js";
import { POSE_FRAMES_PER_SECOND, type PoseBone, type PoseClip } from "./poses.ts";

/** The bones of a figure's file; none when it has no whole skeleton. */
export function bonesOf({ skeletons }: AssetContainer): PoseBone[] {
  const bones = skeletons[0]?.bones ?? [];
  return bones.flatMap((bone) => {
    const node = bone.getTransformNode();
    const parent = bone.getParent();
    if (!node) return [];
    return [
      {
        name: node.name,
        parent: parent ? bones.indexOf(parent) : -1,
        place: node.position.asArray(),
        inverse: bone.getAbsoluteInverseBindMatrix().toArray(),
      },
    ];
  });
}

/** A clip of the files as a table. */
export function sampledClip(name: string, group: AnimationGroup, bones: readonly PoseBone[]): PoseClip {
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
