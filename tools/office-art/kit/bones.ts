import { clamp, dot, length, sub, times, type Vec } from "./vector.ts";
import type { Bone } from "./write.ts";

/** The four bones that pull most at a point. `only` keeps a sleeve from hanging on to a leg. */
export function puller(bones: readonly Bone[], girth: (name: string) => number, end: (bone: Bone) => Vec) {
  const spans = bones.map((bone) => ({ from: times(bone.at, 0.01), way: times(sub(end(bone), bone.at), 0.01), size: girth(bone.name) }));
  return (point: Vec, only: RegExp = /./) => {
    const all = spans
      .map(({ from, way, size }, bone) => {
        const out = sub(point, from);
        const share = clamp(dot(out, way) / dot(way, way));
        const near = length(sub(out, times(way, share))) / size;
        return { bone, share: only.test(bones[bone]!.name) ? Math.max(near, 0.2) ** -7 : 0 };
      })
      .toSorted((a, b) => b.share - a.share)
      .slice(0, 4);
    const sum = all.reduce((total, { share }) => total + share, 0);
    const rounded = all.map(({ share }) => Math.round((share / sum) * 255) / 255);
    // The writer stores whole 255ths, and they have to add up.
    rounded[0]! += 1 - rounded.reduce((total, share) => total + share, 0);
    return { bones: all.map(({ bone, share }) => (share / sum > 0.002 ? bone : 0)), shares: rounded };
  };
}
