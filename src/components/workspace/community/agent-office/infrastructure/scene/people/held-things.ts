import type { ShadowGenerator } from "@babylonjs/core/Lights/Shadows/shadowGenerator.js";
import type { Triple } from "../../../domain/geometry.ts";
import { TOWN_ACTION_CALIBRATION } from "../../../modules/furniture.ts";
import { Matrix, Quaternion, Vector3, type Mesh, type Scene } from "../engine.ts";
import { SolidBuilder, type Solid } from "../plan/solids.ts";
import { paintedMesh } from "../world.ts";

const box = (at: Triple, size: Triple, colour: string): Solid => ({ at, size, colour });
const rod = (round: "x" | "y" | "z", at: Triple, size: Triple, colour: string): Solid => ({ at, size, colour, round });

/**
 * Where a thing is. In a hand's frame fingers point along x (left) or −x (right), the palm looks to −y and the thumb to z.
 * "between" is the middle of both fists, "along" the same with x towards the left one, "aimed" goes from the right fist over
 * the back of the left hand, "upright" stands beside the right hand on the floor, "bounce" jumps between that hand and the floor.
 */
type Grip = "left" | "right" | "chest" | "between" | "along" | "aimed" | "upright" | "bounce" | "free";
interface Thing {
  grip: Grip;
  solids: readonly Solid[];
  balls?: readonly { at: Triple; size: number; colour: string }[];
  at?: Triple;
  /** Turned around z, in radians. */
  tilt?: number;
  /** The same thing, held otherwise. */
  like?: string;
}

const { barDiameter, barLength, gripDiameter, gripLength, gripOffsets, plateDiameter, plateThickness, plateOffsets } =
  TOWN_ACTION_CALIBRATION["workout.barbell"];
const CUE_METRES = 1.45;
/** From its end to the hand that pushes it. */
const CUE_REAR = 0.2;
const cue = [
  rod("x", [CUE_METRES / 2 - CUE_REAR + 0.17, 0, 0], [CUE_METRES - 0.34, 0.018, 0.018], "#D7B071"),
  rod("x", [0.17 - CUE_REAR, 0, 0], [0.34, 0.028, 0.028], "#304C45"),
  rod("x", [CUE_METRES - CUE_REAR + 0.014, 0, 0], [0.028, 0.014, 0.014], "#6C8E9A"),
];

const EMBER: Triple = [-0.135, 0.04, 0.008];
/** Where a cigarette glows, in its own frame. */
export const EMBER_PLACE = new Vector3(...EMBER);

const things = {
  cup: {
    grip: "left",
    solids: [
      rod("z", [0.075, -0.043, 0.015], [0.075, 0.075, 0.095], "#F1EFE8"),
      rod("z", [0.075, -0.043, 0.0635], [0.062, 0.062, 0.002], "#7A4E32"),
    ],
  },
  bowl: {
    grip: "left",
    solids: [
      rod("y", [0.075, -0.055, 0.01], [0.13, 0.06, 0.13], "#F0F1EA"),
      rod("y", [0.075, -0.083, 0.01], [0.138, 0.008, 0.138], "#2D6E8F"),
      rod("y", [0.075, -0.09, 0.01], [0.112, 0.012, 0.112], "#F8F4E7"),
    ],
  },
  chopsticks: {
    grip: "right",
    solids: [-0.006, 0.006].map((z) => rod("x", [-0.2, -0.03, 0.02 + z], [0.22, 0.006, 0.006], "#9C542B")),
  },
  phone: {
    grip: "right",
    solids: [
      box([-0.09, -0.032, 0.005], [0.15, 0.011, 0.072], "#263F4A"),
      box([-0.09, -0.0385, 0.005], [0.134, 0.002, 0.064], "#8FD8FF"),
    ],
  },
  snack: { grip: "right", solids: [rod("y", [-0.13, -0.035, 0.02], [0.06, 0.03, 0.06], "#C98B45")] },
  cigarette: {
    grip: "right",
    solids: [
      rod("y", [-0.135, -0.03, 0.008], [0.009, 0.028, 0.009], "#C99561"),
      rod("y", [-0.135, 0.011, 0.008], [0.009, 0.054, 0.009], "#EEE9DD"),
      rod("y", EMBER, [0.01, 0.005, 0.01], "#B9563F"),
    ],
  },
  marker: {
    grip: "right",
    solids: [
      rod("x", [-0.11, -0.03, 0.03], [0.12, 0.018, 0.018], "#E8ECEB"),
      rod("x", [-0.18, -0.03, 0.03], [0.025, 0.02, 0.02], "#356D91"),
    ],
  },
  parcel: {
    grip: "between",
    solids: [box([0, 0.02, 0], [0.36, 0.26, 0.3], "#C68B51"), box([0, 0.152, 0], [0.06, 0.004, 0.3], "#E4C38D")],
  },
  barbell: {
    grip: "along",
    solids: [
      rod("x", [0, 0, 0], [barLength, barDiameter, barDiameter], "#E7EEF0"),
      ...gripOffsets.map((x) => rod("x", [x, 0, 0], [gripLength, gripDiameter, gripDiameter], "#596369")),
      ...plateOffsets.map((x) => rod("x", [x, 0, 0], [plateThickness, plateDiameter, plateDiameter], "#303A40")),
    ],
  },
  cue: { grip: "aimed", solids: cue },
  "resting cue": { grip: "upright", solids: [], like: "cue" },
  "cue ball": { grip: "free", solids: [], balls: [{ at: [0, 0, 0], size: 0.078, colour: "#F7F4E9" }] },
  basketball: {
    grip: "bounce",
    solids: [],
    balls: [{ at: [0, 0, 0], size: 0.24, colour: "#D66B26" }],
  },
  guitar: {
    grip: "chest",
    at: [-0.05, -0.22, 0.19],
    tilt: 0.46,
    solids: [
      rod("z", [-0.13, 0, 0], [0.36, 0.36, 0.085], "#9A4932"),
      rod("z", [0.06, 0, 0], [0.27, 0.27, 0.085], "#9A4932"),
      rod("z", [0.02, 0, 0.044], [0.09, 0.09, 0.003], "#251C1A"),
      box([0.4, 0, 0.03], [0.5, 0.05, 0.03], "#5D3524"),
      box([0.7, 0, 0.03], [0.12, 0.08, 0.025], "#40251B"),
      box([0.25, 0, 0.05], [0.8, 0.03, 0.002], "#EEE4D0"),
    ],
  },
} satisfies Record<string, Thing>;
export type HeldThing = keyof typeof things;
/** What it is, however it is held. */
export const shapeOf = (thing: HeldThing): HeldThing =>
  ((things[thing] as Thing).like as HeldThing | undefined) ?? thing;

/** What belongs to a clip: nothing else is ever in a hand. */
const byClip: Readonly<Record<string, readonly HeldThing[]>> = {
  "Coffee Sip": ["cup"],
  "Eating Rice": ["bowl", "chopsticks"],
  "Phone Chat": ["phone"],
  "Snack Bite": ["snack"],
  "Smoking Break": ["cigarette"],
  "Whiteboard Notes": ["marker"],
  "Parcel Receive": ["parcel"],
  "Barbell Lift": ["barbell"],
  "Billiards Shot": ["cue"],
  "Cue Resting": ["resting cue"],
  "Basketball Dribble": ["basketball"],
  "Guitar Strum": ["guitar"],
};
const nothing: readonly HeldThing[] = [];
export const heldWith = (clip: string): readonly HeldThing[] => (Object.hasOwn(byClip, clip) ? byClip[clip]! : nothing);

/** The joints of somebody who stands at the origin and looks to +z. */
export interface Holder {
  left: Matrix;
  right: Matrix;
  chest: Matrix;
  /** How far through its clip it is. */
  share: number;
}
const one = Vector3.One();
/** Inside a closed hand. */
const fist = { left: new Vector3(0.085, -0.028, 0.005), right: new Vector3(-0.085, -0.028, 0.005) };
/** Where a cue glides over the left hand. */
const bridge = new Vector3(0.088, 0.016, 0.012);
const BALL_METRES = 0.24;

export function placeOf(thing: HeldThing, holder: Holder): Matrix {
  const { grip, at = [0, 0, 0], tilt = 0 }: Thing = things[thing];
  if (grip === "left" || grip === "right" || grip === "chest")
    return Matrix.Compose(one, Quaternion.FromEulerAngles(0, 0, tilt), new Vector3(...at)).multiply(holder[grip]);
  const right = Vector3.TransformCoordinates(fist.right, holder.right);
  if (grip === "upright") {
    const up = Quaternion.RotationAxis(Vector3.LeftHandedForwardReadOnly, Math.PI / 2);
    return Matrix.Compose(one, up, right.set(right.x, CUE_REAR, right.z));
  }
  if (grip === "bounce") {
    // Twice in a clip the hand follows the ball down, and lets it go for as long.
    const beat = (holder.share * 2) % 1;
    const free = Math.max(0, beat * 2 - 1);
    const [low, high] = [BALL_METRES / 2, right.y - BALL_METRES / 2];
    return Matrix.Translation(right.x, low + (high - low) * Math.abs(Math.cos(free * Math.PI)), right.z);
  }
  const left = Vector3.TransformCoordinates(grip === "aimed" ? bridge : fist.left, holder.left);
  const middle = Vector3.Center(left, right);
  if (grip === "between") return Matrix.Translation(middle.x, middle.y, middle.z);
  const along = left.subtract(right).normalize();
  const ahead = Vector3.Cross(along, Vector3.UpReadOnly).normalize();
  return Matrix.Compose(
    one,
    Quaternion.RotationQuaternionFromAxis(along, Vector3.Cross(ahead, along), ahead),
    grip === "aimed" ? right : middle,
  );
}

/** Cups, cues and parcels of everybody at once: one stroke for each kind. */
export class HeldThings {
  readonly #scene: Scene;
  readonly #shadows: ShadowGenerator;
  readonly #meshes = new Map<HeldThing, Mesh>();

  constructor(scene: Scene, shadows: ShadowGenerator) {
    this.#scene = scene;
    this.#shadows = shadows;
  }

  draw(held: readonly (readonly [HeldThing, Matrix])[]): void {
    const byThing = Map.groupBy(held, ([thing]) => shapeOf(thing));
    for (const [thing, mesh] of this.#meshes) if (!byThing.has(thing)) mesh.setEnabled(false);
    for (const [thing, all] of byThing) {
      const mesh = this.#meshOf(thing);
      const matrices = new Float32Array(all.length * 16);
      for (const [index, [, place]] of all.entries()) place.copyToArray(matrices, index * 16);
      mesh.thinInstanceSetBuffer("matrix", matrices, 16, false);
      mesh.setEnabled(true);
    }
  }

  #meshOf(thing: HeldThing): Mesh {
    const known = this.#meshes.get(thing);
    if (known) return known;
    const builder = new SolidBuilder();
    const { solids, balls = [] }: Thing = things[thing];
    builder.add(solids, { x: 0, y: 0, z: 0 });
    for (const { at, size, colour } of balls) builder.ball(at, size, colour);
    const mesh = paintedMesh(this.#scene, `held ${thing}`, builder.mesh, 0.7);
    this.#shadows.addShadowCaster(mesh, false);
    this.#meshes.set(thing, mesh);
    return mesh;
  }

  dispose(): void {
    for (const mesh of this.#meshes.values()) {
      this.#shadows.removeShadowCaster(mesh, false);
      mesh.dispose(false, true);
    }
    this.#meshes.clear();
  }
}
