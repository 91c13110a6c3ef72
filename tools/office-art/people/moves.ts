import { add, between, ease, mix, type Vec } from "../kit/vector.ts";
import type { Foot, Hand, Stance } from "./stance.ts";

// What clips are made of: a few stances, and the ways from one to the next.

/** A swing that comes back: `turns` whole waves within the clip. */
export const wave = (share: number, turns = 1, shift = 0) => Math.sin((share * turns + shift) * Math.PI * 2);
/** Up between the first two moments, down between the last two. */
export const during = (share: number, rise: number, high: number, fall: number, end: number) =>
  ease((share - rise) / (high - rise)) * (1 - ease((share - fall) / (end - fall)));
const flip = ([x, y, z]: Vec): Vec => [-x, y, z];
/** The same hand on the other side. */
export const other = (hand: Hand): Hand => ({
  ...hand,
  at: flip(hand.at),
  fingers: flip(hand.fingers),
  palm: flip(hand.palm),
  ...(hand.elbow ? { elbow: flip(hand.elbow) } : {}),
});
export const toward = (from: Hand, to: Hand, share: number): Hand => ({
  at: between(from.at, to.at, share),
  fingers: between(from.fingers, to.fingers, share),
  palm: between(from.palm, to.palm, share),
  elbow: between(from.elbow ?? usualElbow(from), to.elbow ?? usualElbow(to), share),
  grip: mix(from.grip ?? 0.22, to.grip ?? 0.22, share),
});
const usualElbow = ({ at }: Hand): Vec => [Math.sign(at[0]) * 0.35, -1, -0.5];
const footToward = (from: Foot, to: Foot, share: number, side: number): Foot => ({
  at: add(between(from.at, to.at, share), [0, Math.sin(share * Math.PI) * Math.hypot(to.at[0] - from.at[0], to.at[2] - from.at[2]) * 0.12, 0]),
  pitch: mix(from.pitch ?? 0, to.pitch ?? 0, share),
  out: mix(from.out ?? 6, to.out ?? 6, share),
  knee: between(from.knee ?? [side * 0.06, 0.1, 1], to.knee ?? [side * 0.06, 0.1, 1], share),
});
const none: Vec = [0, 0, 0];
export const blend = (from: Stance, to: Stance, share: number): Stance => ({
  hips: mix(from.hips, to.hips, share),
  pelvis: between(from.pelvis ?? none, to.pelvis ?? none, share),
  spine: between(from.spine ?? none, to.spine ?? none, share),
  head: between(from.head ?? none, to.head ?? none, share),
  left: toward(from.left, to.left, share),
  right: toward(from.right, to.right, share),
  leftFoot: footToward(from.leftFoot, to.leftFoot, share, 1),
  rightFoot: footToward(from.rightFoot, to.rightFoot, share, -1),
});
/** From stance to stance, each reached at its share of the time. */
export function through(share: number, stops: readonly [number, Stance][]): Stance {
  const next = stops.findIndex(([at]) => at > share);
  if (next <= 0) return stops.at(next)![1];
  const [[from, first], [to, second]] = [stops[next - 1]!, stops[next]!];
  return blend(first, second, ease((share - from) / (to - from)));
}

const hanging: Hand = { at: [24.5, 81, 3], fingers: [-0.08, -1, 0.22], palm: [-1, 0, -0.25], grip: 0.32 };
export const flat = (x: number, z: number, out = 7): Foot => ({ at: [x, 2.6, z], out });

/** Upright, weight on one leg, breathing. */
export const standing = (share: number, more: Partial<Stance> = {}): Stance => {
  const [breath, sway] = [wave(share), wave(share, 1, 0.2)];
  return {
    hips: 93.4 + breath * 0.1,
    pelvis: [0, 2, 2.2 + sway * 0.5],
    spine: [1.5 - breath * 0.7, -2, -3.4 - sway * 0.7],
    head: [2 + breath * 0.5, wave(share, 1, 0.6) * 7, sway * 1.2],
    left: { ...hanging, at: add(hanging.at, [breath * 0.25, breath * 0.2, 0]) },
    right: other({ ...hanging, at: add(hanging.at, [breath * 0.25 - 0.5, breath * 0.2, 2]) }),
    leftFoot: flat(11, 8),
    rightFoot: flat(-12.5, 11, 14),
    ...more,
  };
};

export const onThigh: Hand = { at: [12.5, 63.5, 27], fingers: [-0.25, -0.16, 1], palm: [0, -1, -0.12], elbow: [1, -0.35, -0.5], grip: 0.2 };
/** On a seat of 46 cm, feet flat before it. */
export const sitting = (share: number, more: Partial<Stance> = {}): Stance => {
  const breath = wave(share);
  return {
    hips: 56,
    pelvis: [-3, 0, 0],
    spine: [5 - breath * 0.8, 0, 0],
    head: [4 + breath * 0.5, 0, 0],
    left: { ...onThigh, at: add(onThigh.at, [0, breath * 0.15, 0]) },
    right: other({ ...onThigh, at: add(onThigh.at, [0, breath * 0.15, 0]) }),
    leftFoot: flat(12, 47),
    rightFoot: flat(-12.5, 43),
    ...more,
  };
};

/** How somebody gets ahead: centimetres a cycle, the share of it that a foot stands, and how high it swings. */
export interface Gait {
  cycle: number;
  stands: number;
  lift: number;
  front: number;
  width: number;
}
export const walk: Gait = { cycle: 125, stands: 0.6, lift: 9, front: 40, width: 8.5 };

/** A foot under the one who walks: on the ground it moves back at walking speed, then swings ahead. */
export function step(share: number, side: number, { cycle, stands, lift, front, width }: Gait = walk): Foot {
  const turn = ((share % 1) + 1) % 1;
  // Lands before the body and leaves the ground behind it.
  const end = front - cycle * stands;
  if (turn < stands) {
    const passed = turn / stands;
    const landing = -17 * (1 - ease(passed / 0.18));
    const leaving = 40 * ease((passed - 0.46) / 0.62) ** 1.2;
    return { at: [side * width, 2.6, front - cycle * stands * passed], pitch: landing + leaving, out: 5 };
  }
  const swung = (turn - stands) / (1 - stands);
  const ahead = mix(end, front, ease(swung) * 0.75 + swung * 0.25);
  return { at: [side * width, 2.6 + lift * Math.sin(swung * Math.PI) ** 1.2, ahead], pitch: mix(36, -17, ease(swung * 1.2)), out: 5 };
}
