import { puller } from "../kit/bones.ts";
import { times, type Vec } from "../kit/vector.ts";
import type { Bone } from "../kit/write.ts";

/** Centimetres, arms stretched out, palms down. Left is +x, because people look to +z. */
const middle: [string, string | null, Vec][] = [
  ["Hips", null, [0, 94, 0]],
  ["Spine", "Hips", [0, 103, 0]],
  ["Spine1", "Spine", [0, 114, 0]],
  ["Spine2", "Spine1", [0, 126, 0]],
  ["Neck", "Spine2", [0, 142, -1]],
  ["Head", "Neck", [0, 157, 1]],
];
const half: [string, string, Vec][] = [
  ["Shoulder", "Spine2", [3.5, 137.5, -1]],
  ["Arm", "Shoulder", [16.5, 136.5, -1]],
  ["ForeArm", "Arm", [43.5, 136.5, -1]],
  ["Hand", "ForeArm", [68, 136.5, -1]],
  ["UpLeg", "Hips", [9.5, 90, -0.5]],
  ["Leg", "UpLeg", [9.5, 49, -0.5]],
  ["Foot", "Leg", [9.5, 8.5, -0.5]],
  ["ToeBase", "Foot", [9.8, 2.6, 10.5]],
];
const fingers: [string, Vec, Vec, number[]][] = [
  ["Thumb", [70.2, 135.6, 1.6], [0.72, -0.12, 0.68], [3.4, 2.8]],
  ["Index", [76.4, 136.5, 1.7], [1, 0, 0.05], [3.5, 2.2]],
  ["Middle", [76.8, 136.6, -0.4], [1, 0, 0], [3.9, 2.5]],
  ["Ring", [76.4, 136.5, -2.4], [1, 0, -0.04], [3.5, 2.3]],
  ["Pinky", [75.6, 136.2, -4.2], [1, 0, -0.09], [2.7, 1.8]],
];

function hand(side: string): [string, string, Vec][] {
  return fingers.flatMap(([name, root, way, steps]) =>
    [0, 1, 2].map((joint): [string, string, Vec] => {
      const far = steps.slice(0, joint).reduce((sum, step) => sum + step, 0);
      const at = root.map((value, axis) => value + way[axis]! * far) as Vec;
      return [`Hand${name}${joint + 1}`, joint ? `${side}Hand${name}${joint}` : `${side}Hand`, at];
    }),
  );
}

const isMiddle = (name: string) => middle.some(([own]) => own === name);
export const bones: Bone[] = [
  ...middle.map(([name, parent, at]) => ({ name, parent, at })),
  ...["Left", "Right"].flatMap((side) =>
    [...half, ...hand(side)].map(([name, parent, [x, y, z]]) => ({
      name: side + name,
      parent: isMiddle(parent) || parent.startsWith(side) ? parent : side + parent,
      at: [side === "Left" ? x : -x, y, z] as Vec,
    })),
  ),
];

/** A joint's place in metres. */
export const joint = (name: string): Vec => times(bones.find((bone) => bone.name === name)!.at, 0.01);

/** How thick the body is around each bone: what a bone pulls ends where the next one is as near, by this measure. */
const girth: [RegExp, number][] = [
  [/Hips$/, 0.13],
  [/Spine/, 0.13],
  [/Neck$/, 0.05],
  [/Head$/, 0.1],
  [/Shoulder$/, 0.065],
  [/Arm$/, 0.05],
  [/UpLeg$/, 0.085],
  [/Leg$/, 0.06],
  [/Foot$/, 0.045],
  [/ToeBase$/, 0.035],
  [/Hand$/, 0.035],
  [/Hand/, 0.009],
];
const tips: Record<string, Vec> = { Head: [0, 12, 0], ToeBase: [0, 0, 6], Thumb3: [1.8, 0, 1.6], Hand: [8, 0, 0] };
export const pullAt = puller(
  bones,
  (name) => girth.find(([pattern]) => pattern.test(name))![1],
  ({ name, at }) => {
    const child = bones.find((other) => other.parent === name && !/Shoulder|UpLeg|Thumb1/.test(other.name));
    if (child && !name.endsWith("Hand")) return child.at;
    const tip = tips[name.replace(/^(Left|Right)(Hand(?=.))?/, "")] ?? [2, 0, 0];
    return at.map((value, axis) => value + tip[axis]! * (axis || name.startsWith("Left") ? 1 : -1)) as Vec;
  },
);
