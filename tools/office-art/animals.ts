import { ball, below, carve, cast, limb, melt, mirrored, type Form } from "./kit/clay.ts";
import { puller } from "./kit/bones.ts";
import { pair, tint } from "./kit/mesh.ts";
import { add, chain, clamp, ease, mix, spin, times, type Quat, type Vec } from "./kit/vector.ts";
import type { Bone, Clip, Part } from "./kit/write.ts";
import { blend, linear } from "./palette.ts";

/** What tells a cat from a dog: lengths in centimetres. */
interface Beast {
  hips: number;
  back: [rear: number, front: number];
  /** How thick rump, belly and chest are, and how far the legs stand apart. */
  girth: Vec;
  apart: number;
  leg: number;
  head: { at: Vec; size: number; snout: number; ear: number };
  tail: Vec[];
}

const bonesOf = ({ hips, back: [rear, front], apart, leg, head, tail }: Beast): Bone[] => {
  const side = (sign: number, name: string): Bone[] => [
    { name: `${name}Thigh`, parent: "Hips", at: [sign * apart, hips - 2, rear + 1] },
    { name: `${name}Shank`, parent: `${name}Thigh`, at: [sign * apart, hips - 2 - leg, rear + 3] },
    { name: `${name}Paw`, parent: `${name}Shank`, at: [sign * apart, 2, rear + 1] },
    { name: `${name}Arm`, parent: "Chest", at: [sign * apart, hips - 2.5, front] },
    { name: `${name}ForeArm`, parent: `${name}Arm`, at: [sign * apart, hips - 2.5 - leg, front - 1.5] },
    { name: `${name}Hand`, parent: `${name}ForeArm`, at: [sign * apart, 2, front] },
  ];
  return [
    { name: "Hips", parent: null, at: [0, hips, rear] },
    { name: "Spine", parent: "Hips", at: [0, hips + 1, (rear + front) / 2] },
    { name: "Chest", parent: "Spine", at: [0, hips, front] },
    { name: "Neck", parent: "Chest", at: [0, hips + 3, front + 3] },
    { name: "Head", parent: "Neck", at: head.at },
    ...tail.map((at, index) => ({ name: `Tail${index + 1}`, parent: index ? `Tail${index}` : "Hips", at })),
    ...side(1, "Left"),
    ...side(-1, "Right"),
  ];
};

/** How an animal holds itself: turns in degrees ahead (x), aside (y) and over (z), and where its four paws are. */
interface Bearing {
  hips: number;
  pitch?: number;
  bend?: Vec;
  chest?: Vec;
  neck?: Vec;
  head?: Vec;
  tail?: Vec;
  /** Joints that stand up from the ground instead of going into it. */
  isLying?: boolean;
  /** Height and place of left and right hind paw, left and right front paw. */
  paws: [number, number][];
}

function settle(beast: Beast, { hips, pitch = 0, bend = [0, 0, 0], chest = [0, 0, 0], neck = [0, 0, 0], head = [0, 0, 0], tail = [0, 0, 0], isLying = false, paws }: Bearing) {
  const bones = bonesOf(beast);
  const at = (name: string) => bones.find((bone) => bone.name === name)!.at;
  const turn = ([x, y, z]: Vec): Quat => chain(spin([0, 1, 0], y), chain(spin([1, 0, 0], x), spin([0, 0, 1], z)));
  const turns = new Map<string, Quat>([["Hips", turn([pitch, 0, 0])], ["Spine", turn(bend)], ["Chest", turn(chest)], ["Neck", turn(neck)], ["Head", turn(head)]]);
  beast.tail.forEach((_, index) => turns.set(`Tail${index + 1}`, turn(times(tail, index ? 1 : 0.6))));
  // Seen from the side all legs are two bones in one plane.
  const root = (name: string): { y: number; z: number; lean: number } => {
    const z0 = at("Hips")[2];
    const leans = name === "Hips" ? [pitch] : [pitch, bend[0], chest[0]];
    const chainOf = name === "Hips" ? ["Hips"] : ["Hips", "Spine", "Chest"];
    let [y, z, lean] = [hips, z0, 0];
    chainOf.forEach((bone, index) => {
      if (index) {
        const [from, to] = [at(chainOf[index - 1]!), at(bone)];
        const [dy, dz] = [to[1] - from[1], to[2] - from[2]];
        const angle = (lean * Math.PI) / 180;
        y += dy * Math.cos(angle) - dz * Math.sin(angle);
        z += dy * Math.sin(angle) + dz * Math.cos(angle);
      }
      lean += leans[index]!;
    });
    return { y, z, lean };
  };
  const angleOf = (dy: number, dz: number) => (Math.atan2(dz, -dy) * -180) / Math.PI;
  const legs = [["Left", "Thigh", "Shank", "Paw", 0], ["Right", "Thigh", "Shank", "Paw", 1], ["Left", "Arm", "ForeArm", "Hand", 2], ["Right", "Arm", "ForeArm", "Hand", 3]] as const;
  for (const [side, upper, lower, end, index] of legs) {
    const parent = index < 2 ? "Hips" : "Chest";
    const above = root(parent);
    const [a, b, c] = [at(side + upper), at(side + lower), at(side + end)];
    const offset = [a[1] - at(parent)[1], a[2] - at(parent)[2]] as const;
    const lean = (above.lean * Math.PI) / 180;
    const start = { y: above.y + offset[0] * Math.cos(lean) - offset[1] * Math.sin(lean), z: above.z + offset[0] * Math.sin(lean) + offset[1] * Math.cos(lean) };
    const [pawY, pawZ] = paws[index]!;
    const [dy, dz] = [pawY - start.y, pawZ - start.z];
    const [long, short] = [Math.hypot(b[1] - a[1], b[2] - a[2]), Math.hypot(c[1] - b[1], c[2] - b[2])];
    const far = clamp(Math.hypot(dy, dz), Math.abs(long - short) + 0.2, (long + short) * 0.998);
    const bendAt = Math.acos(clamp((long ** 2 + far ** 2 - short ** 2) / (2 * long * far), -1, 1)) * (180 / Math.PI);
    // Knees point ahead, elbows back.
    const first = angleOf(dy, dz) + (index < 2 || isLying ? -bendAt : bendAt);
    const radians = (-first * Math.PI) / 180;
    const middle = { y: start.y - Math.cos(radians) * long, z: start.z + Math.sin(radians) * long };
    const second = angleOf(pawY - middle.y, pawZ - middle.z);
    const rest = [angleOf(b[1] - a[1], b[2] - a[2]), angleOf(c[1] - b[1], c[2] - b[2])] as const;
    turns.set(side + upper, spin([1, 0, 0], first - rest[0] - above.lean));
    turns.set(side + lower, spin([1, 0, 0], second - rest[1] - (first - rest[0])));
    turns.set(side + end, spin([1, 0, 0], -(second - rest[1])));
  }
  return { turns, hips };
}

function clipOf(beast: Beast, name: string, seconds: number, at: (share: number) => Bearing, rate = 15): Clip {
  const steps = Math.round(seconds * rate);
  const all = Array.from({ length: steps + 1 }, (_, step) => settle(beast, at(step / steps)));
  const turns = new Map([...all[0]!.turns.keys()].map((bone) => [bone, all.map((one) => one.turns.get(bone)!)]));
  return { name, seconds, turns, hips: all.map(({ hips }) => hips) };
}

const wave = (share: number, turns = 1, shift = 0) => Math.sin((share * turns + shift) * Math.PI * 2);
/** A paw that stands for 0.62 of its time, and moves back below the body while it does. */
function paw(share: number, under: number, stride: number, lift: number): [number, number] {
  const turn = ((share % 1) + 1) % 1;
  if (turn < 0.62) return [2, under + stride * (0.5 - turn / 0.62)];
  const swung = (turn - 0.62) / 0.38;
  return [2 + Math.sin(swung * Math.PI) * lift, under + stride * (ease(swung) - 0.5)];
}
const walking = (beast: Beast, stride: number, lift: number) => (share: number): Bearing => ({
  hips: beast.hips - 0.6 + wave(share, 2) * 0.3,
  bend: [0, wave(share) * 4, 0],
  head: [wave(share, 2, 0.2) * 3, 0, 0],
  neck: [-3, 0, 0],
  tail: [0, wave(share) * 8, 0],
  paws: [paw(share, beast.back[0], stride, lift), paw(share + 0.5, beast.back[0], stride, lift), paw(share + 0.25, beast.back[1], stride, lift), paw(share + 0.75, beast.back[1], stride, lift)],
});

const cat: Beast = {
  hips: 17.5, back: [-10, 7], girth: [4.6, 5, 4.7], apart: 3, leg: 7.6,
  head: { at: [0, 23.5, 13.5], size: 4.7, snout: 0.7, ear: 4.2 },
  tail: [[0, 18.5, -13], [0, 20.5, -17.5], [0, 23.5, -21], [0, 27, -22.5]],
};
const dog: Beast = {
  hips: 32, back: [-17, 14], girth: [7.6, 7.8, 9], apart: 5.4, leg: 14.5,
  head: { at: [0, 43, 24.5], size: 7.6, snout: 1.35, ear: 5.2 },
  tail: [[0, 35.5, -20.5], [0, 41.5, -21], [0, 43.5, -16.5], [0, 40.5, -13]],
};

interface Coat {
  main: Vec;
  light: Vec;
  /** How dark a stripe is at this place. */
  stripe: (at: Vec) => number;
}

function model(beast: Beast, coat: Coat): Part[] {
  const bones = bonesOf(beast);
  const at = (name: string) => times(bones.find((bone) => bone.name === name)!.at, 0.01);
  const { head, girth, apart } = beast;
  const size = head.size / 100;
  const [rump, belly, chest] = times(girth, 0.01);
  const thin = apart / 100;
  const leg = (upper: string, lower: string, end: string, thick: number) =>
    melt(thin * 0.3, limb(add(at(upper), [-thin * 0.2, 0, 0]), at(lower), thick, thin * 0.46), limb(at(lower), at(end), thin * 0.46, thin * 0.4), ball(add(at(end), [0, -0.006, thin * 0.35]), [thin * 0.48, thin * 0.36, thin * 0.72]));
  const legs = mirrored(melt(0.004, leg("LeftThigh", "LeftShank", "LeftPaw", thin * 1.02), leg("LeftArm", "LeftForeArm", "LeftHand", thin * 0.74)));
  const body = melt(
    size * 0.75,
    ball(add(at("Hips"), [0, -0.006, 0.01]), [rump, rump * 1.05, rump * 1.25]),
    ball(add(at("Spine"), [0, -0.016, 0]), [belly, belly * 0.95, belly * 1.6]),
    ball(add(at("Chest"), [0, -0.008, 0]), [chest, chest * 1.12, chest * 1.25]),
    limb(at("Neck"), at("Head"), chest * 0.72, size * 0.72),
  );
  const middle = at("Head");
  const tails = [...beast.tail.slice(1), add(beast.tail.at(-1)!, times(add(beast.tail.at(-1)!, times(beast.tail.at(-2)!, -1)), 0.6))];
  const tail = melt(0.006, ...tails.map((to, index) => limb(times(beast.tail[index]!, 0.01), times(to, 0.01), size * (beast === dog ? 0.36 : 0.24), size * (beast === dog ? 0.3 : 0.2))));
  const skull = melt(size * 0.35, ball(middle, [size * 1.04, size * 0.9, size * 0.94]), ball(add(middle, [0, -size * 0.3, size * 0.72]), [size * 0.5, size * 0.4, size * (0.34 + head.snout * 0.36)]), mirrored(ball(add(middle, [size * 0.5, -size * 0.26, size * 0.3]), size * 0.46)));
  const ear = mirrored(limb(add(middle, [size * 0.58, size * 0.62, -size * 0.05]), add(middle, [size * 0.72, size * 0.62 + head.ear / 100, -size * 0.1]), size * 0.38, size * 0.07));
  const fur = (form: Form, low: Vec, high: Vec, cell: number, triangles: number) =>
    tint(cast(carve(0.002, form, below(0.001)), low, high, cell, triangles), (point, [, up]) => {
      const under = clamp(-up * 0.9 - 0.05) * clamp((beast.hips / 100 + 0.01 - point[1]) * 30 + 0.4);
      const face = clamp((point[2] - middle[2] - size * 0.35) / (size * 0.5)) * clamp((middle[1] - point[1]) / (size * 0.4) + 0.4);
      const sock = clamp((0.3 * beast.leg - point[1] * 100) / 2);
      const bright = Math.max(under, face, sock);
      return coat.main.map((value, axis) => mix(value * (1 - 0.42 * coat.stripe(point) * (1 - bright)), coat.light[axis]!, bright)) as Vec;
    });
  const wide = Math.max(rump, belly, chest, thin * 2) + 0.03;
  const [rear, front] = [beast.tail.reduce((far, [, , z]) => Math.min(far, z), 0) / 100 - 0.07, middle[2] + size * 2.4];
  const top = Math.max(middle[1] + size + head.ear / 100, ...beast.tail.map(([, y]) => y / 100)) + 0.05;
  const eyes = pair(cast(ball(add(middle, [size * 0.42, size * 0.06, size * 0.86]), [size * 0.15, size * 0.18, size * 0.1]), add(middle, [size * 0.1, -size * 0.3, size * 0.5]), add(middle, [size * 0.8, size * 0.4, size * 1.2]), size * 0.08, 40));
  const spark = pair(cast(ball(add(middle, [size * 0.45, size * 0.14, size * 0.955]), size * 0.045), add(middle, [size * 0.3, 0, size * 0.8]), add(middle, [size * 0.6, size * 0.3, size * 1.1]), size * 0.04, 20));
  const nose = cast(ball(add(middle, [0, -size * 0.17, size * (1.04 + head.snout * 0.35)]), [size * 0.17, size * 0.11, size * 0.1]), add(middle, [-size * 0.4, -size * 0.5, size * 0.8]), add(middle, [size * 0.4, size * 0.2, size * 1.9]), size * 0.07, 40);
  const inner = mirrored(limb(add(middle, [size * 0.6, size * 0.7, size * 0.17]), add(middle, [size * 0.7, size * 0.58 + (head.ear / 100) * 0.72, size * 0.05]), size * 0.2, size * 0.04));
  const pull = puller(
    bones,
    (name) => (/Hips|Spine|Chest/.test(name) ? girth[0] / 100 : /Head|Neck/.test(name) ? size : /Tail/.test(name) ? size * 0.35 : thin * 0.6),
    ({ name, at: own }) => bones.find((bone) => bone.parent === name && !/Thigh|Arm$|Tail1/.test(bone.name))?.at ?? add(own, /Head/.test(name) ? [0, 1, head.size] : /Tail/.test(name) ? [0, 3, 0] : [0, -1, 2]),
  );
  const bound = (material: string, only: RegExp, ...meshes: Part["mesh"][]): Part[] => meshes.map((mesh) => ({ paint: "fabric-paper", material, mesh, pull: mesh.points.map((point) => pull(point, only)) }));
  return [
    ...bound("cat_main", /Hips|Spine|Chest|Neck|Tail|Thigh|Shank|Paw|Arm|Hand/, fur(melt(size * 0.4, body, legs), [-wide, -0.01, rear], [wide, top, front], size * 0.26, 1500)),
    ...bound("cat_main", /Head/, fur(melt(size * 0.12, skull, ear), add(middle, [-size * 1.5, -size * 1.3, -size * 1.4]), [size * 1.5, top, front], size * 0.16, 700)),
    ...bound("cat_secondary", /Tail/, fur(tail, [-size, at("Tail1")[1] - size, rear], [size, top, at("Tail1")[2] + size * 3], size * 0.17, 320)),
    ...bound("ears", /Head/, tint(cast(inner, add(middle, [-size * 1.2, size * 0.3, -size * 0.4]), [size * 1.2, top, middle[2] + size * 0.6], size * 0.1, 90), linear("rose"))),
    ...bound("eye_white", /Head/, tint(spark, linear("paper"))),
    ...bound("nose", /Head/, tint(eyes, blend("ink", "walnut", 0.15)), tint(nose, blend("ink", "walnut", 0.4))),
  ];
}

const floor = (rear: number, front: number): [number, number][] => [[1.8, rear], [1.8, rear], [1.8, front], [1.8, front]];
export interface Animal {
  bones: Bone[];
  parts: () => Part[];
  clips: Clip[];
}
export const animals: Record<string, Animal> = {
  cat: {
    bones: bonesOf(cat),
    parts: () => model(cat, { main: blend("honey", "clay", 0.4), light: linear("paper"), stripe: ([x, y, z]) => Math.max(0, Math.sin(z * 165 + Math.sin(x * 40) * 0.8)) ** 3 * clamp((y - 0.13) * 20) }),
    clips: [
      // Paws below the chest, the tail around; one ear is always awake.
      clipOf(cat, "Idle", 5, (share) => ({ hips: 6.4 + wave(share) * 0.18, pitch: -3, chest: [4, 0, 0], neck: [3, 0, 0], head: [8 + wave(share) * 1.5, 10 + wave(share, 1, 0.3) * 5, 4], tail: [-30, 36 + wave(share) * 4, 0], isLying: true, paws: floor(1, 20) })),
      clipOf(cat, "Bite_Front", 1.6, (share) => ({ hips: 17, pitch: 5, bend: [5, 0, 0], chest: [6, 0, 0], neck: [46 + Math.max(0, wave(share, 2)) * 5, 0, 0], head: [-14 + wave(share, 4) * 5, wave(share, 1) * 4, 0], tail: [4, wave(share) * 12, 0], paws: [[2, -10], [2, -9], [2, 8], [2, 6]] }), 20),
      clipOf(cat, "Walk", 0.9, walking(cat, 11, 2.6), 24),
    ],
  },
  "shiba-inu": {
    bones: bonesOf(dog),
    parts: () => model(dog, { main: blend("honey", "clay", 0.5), light: linear("paper"), stripe: ([, y]) => 0.3 * clamp((y - 0.36) * 12) }),
    clips: [
      clipOf(dog, "Idle", 3, (share) => ({ hips: 31.6 + wave(share, 2) * 0.2, chest: [-1, 0, 0], head: [2 + wave(share, 2) * 1.2, wave(share) * 13, wave(share, 1, 0.2) * 5], tail: [0, wave(share, 6) * 9, 0], paws: [[2, -17], [2, -16], [2, 14], [2, 15]] }), 20),
      clipOf(dog, "Walk", 0.9, walking(dog, 22, 4.5), 24),
    ],
  },
};
