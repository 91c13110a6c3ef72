import { above, ball, below, carve, cast, limb, melt, mirrored, puff, slab, touch, within, type Form } from "../kit/clay.ts";
import { join, pair, tint, type Mesh } from "../kit/mesh.ts";
import { tube } from "../kit/shapes.ts";
import { add, clamp, mix, type Vec } from "../kit/vector.ts";
import type { Part } from "../kit/write.ts";
import { blend, linear, type Colour } from "../palette.ts";
import { beard, face, features, glasses, hairdos, type Hairdo } from "./head.ts";
import { joint, pullAt } from "./skeleton.ts";
import { backpack, hats, hood, kneepads, layer, scarf, skirt, strip } from "./wardrobe.ts";

/** A colour of the palette, or one between two. */
type Tone = Colour | [Colour, Colour, number];
const tone = (own: Tone): Vec => (typeof own === "string" ? linear(own) : blend(...own));

export interface Look {
  skin: Tone;
  hair: Tone;
  hairdo: Hairdo;
  hat?: [kind: string, colour: Colour, band: Colour];
  top: Tone;
  trousers: Tone;
  shoes: Tone;
  sole?: Tone;
  /** The colour of collar and cuffs, if they show. */
  trim?: Tone;
  isBearded?: boolean;
  glasses?: Tone;
  /** Shoulders, belly and hips: 1 is middling, and clothes and limbs follow. */
  build: Vec;
  /** Where sleeves end, from the shoulder (0) to the wrist (1), and how high the hem hangs. */
  sleeve: number;
  hem: number;
  legs: number;
  /** Where trousers end, when one sees the legs below them. */
  shorts?: number;
  skirt?: { colour: Tone; hem: number; flare?: number };
  /** A jacket, coat or waistcoat: how low it hangs, how far it stands open, and whether it has sleeves. */
  over?: { colour: Tone; hem: number; open: number; sleeves?: boolean };
  tie?: Colour;
  bib?: Colour;
  stripes?: Colour;
  backpack?: [Colour, Colour];
  hood?: Colour;
  scarf?: Colour;
  kneepads?: Colour;
}

function hand(): Mesh {
  const wrist = joint("LeftHand");
  const finger = (name: string, thick: number, reach: Vec) => {
    const [root, last] = [joint(`LeftHand${name}1`), joint(`LeftHand${name}3`)];
    return melt(0.004, limb(root, last, thick, thick * 0.92), limb(last, add(last, reach), thick * 0.92, thick * 0.8));
  };
  const mound = limb(add(wrist, [0.015, -0.006, 0.006]), joint("LeftHandThumb2"), 0.014, 0.011);
  const stump = limb(add(wrist, [-0.05, 0, 0]), add(wrist, [0.02, 0, 0]), 0.026, 0.024);
  const form = melt(
    0.009,
    melt(0.02, slab([0.722, 1.3635, -0.0125], [0.09, 0.028, 0.078], 0.013), stump),
    finger("Index", 0.0088, [0.016, 0, 0.001]),
    finger("Middle", 0.009, [0.017, 0, 0]),
    finger("Ring", 0.0088, [0.016, 0, -0.001]),
    finger("Pinky", 0.0076, [0.013, 0, -0.001]),
    melt(0.01, finger("Thumb", 0.0105, [0.014, -0.002, 0.013]), mound),
  );
  return cast(form, [0.6, 1.32, -0.07], [0.9, 1.4, 0.09], 0.005, 400);
}

/** Cheeks, nose and ears are a little warmer than the rest. */
const blush = ([x, y, z]: Vec): Vec => {
  const near = (cx: number, cy: number, cz: number, size: number) =>
    Math.exp(-((Math.abs(x) - cx) ** 2 + (y - cy) ** 2 + (z - cz) ** 2) / size ** 2);
  const warm = clamp(near(0.055, 1.535, 0.08, 0.026) + near(0, 1.545, 0.13, 0.014) * 0.8 + near(0.11, 1.56, 0, 0.03) * 0.7);
  return [1, 1 - warm * 0.24, 1 - warm * 0.26];
};

export function figure(own: Look): Part[] {
  const [broad, belly, hips] = own.build;
  const [shoulder, elbow, wrist] = [joint("LeftArm"), joint("LeftForeArm"), joint("LeftHand")];
  const arm = (thick: number) => {
    const upper = limb(add(shoulder, [-0.02, 0, 0]), elbow, 0.052 * thick, 0.046 * thick);
    return mirrored(melt(0.004, upper, limb(elbow, wrist, 0.046 * thick, 0.037 * thick)));
  };
  const cuff = mix(shoulder[0], wrist[0], own.sleeve);
  const isCovered = own.over && own.over.sleeves !== false;
  const sleeves = within(0.01, arm(1.04 * (0.6 + broad * 0.4)), (at) => Math.abs(at[0]) - (isCovered ? 0.2 : cuff));
  const torso = melt(
    0.09,
    ball([0, 1.27, -0.006], [0.148 * broad, 0.16, 0.108 * (0.5 + broad / 2)]),
    ball([0, 1.1, 0.004 + belly * 0.012], [0.128 * (0.6 + belly * 0.4), 0.16, 0.1 * belly]),
    ball([0, 0.955, -0.006], [0.152 * hips, 0.12, 0.112 * hips]),
    limb([-0.12 * broad, 1.362, -0.012], [0.12 * broad, 1.362, -0.012], 0.047),
  );
  const [hip, knee] = [joint("LeftUpLeg"), joint("LeftLeg")];
  const leg = (thick: number) =>
    melt(0.004, limb(hip, knee, 0.082 * hips * (thick < 1 ? 0.9 : 1), 0.059 * own.legs * thick), limb(knee, [0.096, 0.1, -0.008], 0.059 * own.legs * thick, 0.05 * own.legs * thick));
  const legs = melt(0.05, ball([0, 0.955, -0.006], [0.143 * hips, 0.11, 0.104 * hips]), mirrored(leg(1)));
  const whole = melt(0.055, torso, sleeves, puff(legs, 0.007));
  // The shirt hangs over the trousers, so it holds them, too, a little larger.
  const shirt = carve(0.012, whole, below(own.hem));
  const collar: Form = ([x, y, z]) => Math.hypot(Math.hypot(x, z + 0.01) - 0.057, y - 1.413 + z * 0.25) - 0.0105;
  const ankle = limb([0.097, 0.09, -0.014], [0.097, 0.04, -0.012], 0.04, 0.042);
  const foot = melt(0.03, limb([0.098, 0.052, -0.034], [0.102, 0.036, 0.104], 0.043, 0.037), ankle);
  const sole = within(0.004, puff(foot, 0.004), above(0), below(0.021));

  const [cloth, legwear, ground] = [/Spine|Hips|Shoulder|Arm/, /Hips|Leg/, /Foot|Toe/];
  const skinned = (mesh: Mesh) => tint(tint(mesh, tone(own.skin)), blush);
  const trouserEnd = own.shorts ?? 0.075;
  const pieces: [Mesh, RegExp][] = [
    [skinned(cast(face, [-0.13, 1.33, -0.14], [0.13, 1.73, 0.15], 0.0085, 860)), /Head|Neck|Spine2/],
    [features(tone(own.hair), own.isBearded ?? false), /Head/],
    [tint(cast(hairdos[own.hairdo], [-0.17, 1.28, -0.24], [0.17, 1.86, 0.17], 0.0115, 560), tone(own.hair)), /Head/],
    [skinned(pair(hand())), /Hand|ForeArm/],
    [tint(cast(melt(0.012, shirt, collar), [-0.74, 0.78, -0.19], [0.74, 1.45, 0.2], 0.0165, own.over ? 520 : 900, 0.14), tone(own.top)), cloth],
    [tint(cast(carve(0.008, legs, below(trouserEnd), above(1.02)), [-0.24, 0.06, -0.19], [0.24, 1.05, 0.19], 0.0155, 480, 0.14), tone(own.trousers)), legwear],
    [tint(pair(cast(carve(0.004, foot, below(0.017)), [0.03, 0, -0.11], [0.17, 0.15, 0.16], 0.011, 170)), tone(own.shoes)), ground],
    [tint(pair(cast(sole, [0.03, -0.01, -0.11], [0.17, 0.04, 0.17], 0.009, 90)), tone(own.sole ?? "paper")), ground],
  ];
  if (own.trim) {
    const ring = (thick: number, at: (x: number, y: number) => Vec) =>
      tube(Array.from({ length: 13 }, (_, step) => at(Math.cos((step / 6) * Math.PI), Math.sin((step / 6) * Math.PI))), thick, { sides: 5 });
    const wide = touch(sleeves, add([cuff - 0.02, 0, 0.12], [0, shoulder[1], shoulder[2]]), [0, 0, -1])[2] - shoulder[2] - 0.004;
    const collars = ring(0.0085, (x, y) => [x * 0.056, 1.424 - y * 0.013, y * 0.056 - 0.01]);
    const cuffs = pair(ring(0.007, (x, y) => [cuff + 0.002, shoulder[1] + x * wide, shoulder[2] + y * wide]));
    pieces.push([tint(collars, tone(own.trim)), /Spine2|Neck/], [tint(cuffs, tone(own.trim)), /Arm/]);
  }
  const forearm = within(0.004, arm(0.82), (at) => cuff - 0.03 - Math.abs(at[0]));
  if (own.sleeve < 0.9) pieces.push([skinned(cast(forearm, [-0.74, 1.28, -0.09], [0.74, 1.45, 0.08], 0.012, 260)), /Arm|Hand$/]);
  if (own.shorts) {
    const bare = carve(0.004, mirrored(leg(0.8)), above(own.shorts + 0.06), below(0.07));
    pieces.push([skinned(cast(bare, [-0.2, 0.04, -0.12], [0.2, own.shorts + 0.1, 0.12], 0.0145, 300, 0.12)), legwear]);
  }
  if (own.skirt) {
    const { colour, hem, flare } = own.skirt;
    pieces.push([tint(cast(skirt(hem, hips, flare), [-0.34, hem - 0.02, -0.3], [0.34, 1.03, 0.3], 0.02, 420, 0.12), tone(colour)), legwear]);
  }
  if (own.over) {
    const { colour, hem, open, sleeves: hasSleeves = true } = own.over;
    const body = melt(0.055, torso, hasSleeves ? arm(1.16 * (0.6 + broad * 0.4)) : limb([-0.13 * broad, 1.365, -0.012], [0.13 * broad, 1.365, -0.012], 0.058), hem < 0.8 ? skirt(hem - 0.02, hips * 1.02, 0.02) : puff(legs, 0.012));
    const cut = hasSleeves ? within(0.006, body, (at) => Math.abs(at[0]) - wrist[0] + 0.035) : body;
    pieces.push([tint(cast(layer(cut, hem, open), [-0.74, hem - 0.03, -0.22], [0.74, 1.47, 0.23], 0.0165, 900, 0.14), tone(colour)), hem < 0.8 ? /Spine|Hips|Shoulder|Arm|UpLeg/ : cloth]);
  }
  const chest = own.over ? puff(shirt, 0.002) : shirt;
  const onBody: Mesh[] = [];
  if (own.tie) onBody.push(strip(chest, own.tie, [[0, 1.392], [0, 1.33], [0, 1.2], [0, 1.1], [0, 1.06]], (share) => mix(0.012, 0.026, share) * (share > 0.93 ? 0.5 : 1), -0.008));
  if (own.stripes) for (const [x, y] of [[0.085, 1.37], [-0.085, 1.37]] as const) onBody.push(strip(puff(whole, 0.012), own.stripes, [[x, y], [x * 1.05, 1.22], [x * 1.05, 1.0]], () => 0.014, -0.008));
  if (own.bib) {
    const apron = within(0.004, puff(whole, 0.01), ([x, y, z]) => Math.max(Math.abs(x) - 0.115, y - 1.3, 0.96 - y, 0.02 - z));
    onBody.push(tint(cast(apron, [-0.16, 0.92, -0.02], [0.16, 1.34, 0.22], 0.016, 260, 0.12), linear(own.bib)));
    for (const x of [0.085, -0.085]) onBody.push(strip(puff(whole, 0.008), own.bib, [[x, 1.39], [x, 1.28]], () => 0.014, -0.008));
  }
  if (own.backpack) onBody.push(backpack(...own.backpack), ...[0.1, -0.1].map((x) => strip(puff(whole, own.over ? 0.016 : 0.006), own.backpack![0], [[x * 0.9, 1.395], [x, 1.25], [x * 1.15, 1.1]], () => 0.016, -0.006)));
  if (own.hood) onBody.push(hood(own.hood));
  if (own.scarf) onBody.push(scarf(own.scarf));
  if (onBody.length) pieces.push([join(onBody), /Spine/]);
  if (own.kneepads) pieces.push([kneepads(own.kneepads), /Leg/]);
  if (own.hat) pieces.push([hats[own.hat[0]]!(own.hat[1], own.hat[2]), /Head/]);
  if (own.isBearded) pieces.push([tint(cast(beard, [-0.13, 1.42, -0.05], [0.13, 1.6, 0.16], 0.0095, 330), tone(own.hair)), /Head/]);
  if (own.glasses) pieces.push([glasses(tone(own.glasses)), /Head/]);
  return pieces.map(([mesh, only]) => ({ paint: "person", mesh, pull: mesh.points.map((point) => pullAt(point, only)) }));
}
