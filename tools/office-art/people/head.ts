import { above, ball, below, carve, cast, limb, melt, mirrored, touch, type Form } from "../kit/clay.ts";
import { join, pair, tint, type Mesh } from "../kit/mesh.ts";
import { tube } from "../kit/shapes.ts";
import { add, clamp, dice, ease, mix, type Vec } from "../kit/vector.ts";
import { blend } from "../palette.ts";

/** Without nose and ears, for what lies on a head. */
const skull = melt(
  0.05,
  ball([0, 1.585, -0.004], [0.107, 0.12, 0.117]),
  ball([0, 1.53, 0.022], [0.092, 0.078, 0.09]),
  ball([0, 1.476, 0.046], [0.046, 0.034, 0.042]),
);
const neck = limb([0, 1.36, -0.014], [0, 1.49, -0.006], 0.05, 0.046);
const ears = mirrored(ball([0.109, 1.556, -0.008], [0.013, 0.028, 0.018]));
export const face = melt(0.012, melt(0.02, skull, neck), ears, limb([0, 1.566, 0.112], [0, 1.541, 0.122], 0.006, 0.0125));

/** Hair lies on the skull, thicker on top, and ends at a line that falls from the forehead to behind the ears. */
function hair({ side = 0.008, top = 0.02, line = 1.652, front = 0, parting = NaN }): Form {
  const cap: Form = (at) => {
    const groove = Number.isNaN(parting) ? 0 : 0.011 * Math.exp(-(((at[0] - parting) / 0.012) ** 2)) * ease((at[1] - 1.6) * 12);
    return skull(at) - mix(side, top, ease((at[1] - 1.56) / 0.12)) + groove;
  };
  const bare: Form = (at) => {
    const low = at[1] - line + 0.07;
    return (0.018 + front + low * (low > 0 ? 1.02 : 1.9) - at[2]) * 0.6;
  };
  return carve(0.014, cap, bare, below(1.49));
}

const random = dice(21);
const curls = Array.from({ length: 34 }, (_, index) => {
  const [angle, high] = [index * 2.39996, 1 - (index / 34) * 1.15];
  const wide = Math.sqrt(1 - Math.min(1, high ** 2));
  return ball([Math.cos(angle) * wide * 0.108, 1.6 + high * 0.108, Math.sin(angle) * wide * 0.112 - 0.022], 0.03 + random() * 0.012);
});
/** Falls behind the ears and down the back, to the height `end`. */
const fall = (end: number, wide: number): Form =>
  melt(0.03, limb([0, 1.6, -0.085], [0, end + 0.04, -0.1], wide * 0.9, wide * 0.66), mirrored(limb([0.085, 1.6, -0.03], [0.088, end + 0.05, -0.05], 0.04, 0.026)));

export const hairdos = {
  /** Short at the sides; on top five locks, brushed up from the forehead and over to one side. */
  short: melt(
    0.012,
    hair({ side: 0.007, top: 0.012, front: 0.016 }),
    melt(0.003, ...[-0.07, -0.042, -0.012, 0.02, 0.052].map((x, index) => {
      const [out, high, thick] = [x * 0.9, 1.69 - Math.abs(x + 0.01) * 0.28, 0.024 - index * 0.0012];
      const top: Vec = [out + 0.014, high + 0.022, 0.045];
      const front = limb([out - 0.008, high - 0.012, 0.088 - Math.abs(x) * 0.35], top, thick * 0.8, thick);
      return melt(0.012, front, limb(top, [out * 0.9 + 0.026, high + 0.008, -0.05], thick, thick * 0.7));
    })),
  ),
  /** Parted, drawn back to a knot, with a strand at each temple. */
  bun: melt(
    0.01,
    hair({ side: 0.011, top: 0.017, parting: 0.028 }),
    ball([0, 1.665, -0.128], [0.056, 0.052, 0.046]),
    mirrored(limb([0.098, 1.607, 0.045], [0.108, 1.545, 0.034], 0.009, 0.004)),
  ),
  /** A cloud of curls. */
  curls: carve(0.008, melt(0.007, ...curls), ball([0, 1.535, 0.14], [0.09, 0.108, 0.09]), below(1.5)),
  /** So close that a hat fits over it. */
  cropped: hair({ side: 0.006, top: 0.007, front: 0.01 }),
  /** Down to the shoulder blades, parted in the middle. */
  long: melt(0.012, hair({ side: 0.013, top: 0.016, parting: 0.001 }), fall(1.33, 0.085)),
  /** Ends at the chin, with a fringe. */
  bob: carve(
    0.008,
    melt(0.014, hair({ side: 0.017, top: 0.018, front: 0.012 }), mirrored(limb([0.096, 1.6, 0.01], [0.102, 1.5, 0.012], 0.032, 0.03)), limb([-0.05, 1.53, -0.085], [0.05, 1.53, -0.085], 0.05), limb([-0.055, 1.645, 0.094], [0.055, 1.645, 0.094], 0.016)),
    below(1.468),
  ),
  /** Drawn back and tied high, with a tail that swings. */
  tail: melt(0.012, hair({ side: 0.009, top: 0.014 }), ball([0, 1.672, -0.118], 0.032), limb([0, 1.675, -0.135], [0, 1.6, -0.178], 0.026, 0.034), limb([0, 1.6, -0.178], [0, 1.45, -0.165], 0.034, 0.011)),
  /** Only a wreath is left. */
  wreath: carve(0.01, hair({ side: 0.016, top: 0.004, line: 1.6 }), above(1.606)),
  /** One row of spikes from the forehead to the neck. */
  mohawk: melt(
    0.004,
    hair({ side: 0.003, top: 0.004, front: 0.01 }),
    ...Array.from({ length: 8 }, (_, index) => {
      const angle = -0.75 + index * 0.34;
      const [y, z] = [1.6 + Math.cos(angle) * 0.112, -0.008 - Math.sin(angle) * 0.11];
      return limb([0, y, z], [0, y + Math.cos(angle) * 0.085, z - Math.sin(angle) * 0.085 - 0.012], 0.028, 0.007);
    }),
  ),
  /** Has not seen a comb for long. */
  wild: melt(
    0.006,
    hair({ side: 0.006, top: 0.01, front: 0.012 }),
    ...Array.from({ length: 15 }, (_, index) => {
      const [angle, high] = [index * 2.39996, 1 - index * 0.055];
      const wide = Math.sqrt(1 - high * high);
      const way: Vec = [Math.cos(angle) * wide, high, Math.sin(angle) * wide - 0.3];
      return limb([way[0] * 0.09, 1.6 + way[1] * 0.1, way[2] * 0.09], [way[0] * 0.135, 1.6 + way[1] * 0.155, way[2] * 0.13], 0.02, 0.004);
    }),
  ),
};
export type Hairdo = keyof typeof hairdos;

/** Thin on the cheeks, full at the chin; its edge hangs from the ears and comes up again below the nose. */
const full: Form = (at) => face(at) - mix(0.003, 0.014, ease((1.535 - at[1]) / 0.06)) * ease((at[2] + 0.03) / 0.06);
const cheek: Form = ([x, y]) => 1.522 + 0.045 * ease((Math.abs(x) - 0.045) / 0.06) + 0.006 * Math.cos(clamp(x / 0.035, -1, 1) * Math.PI) - y;
export const beard = carve(0.006, full, cheek, below(1.448), (at) => at[2] + 0.012);

/** Eyes with a spark of light, brows and a smile: enough for a face that looks at one. */
export function features(hairColour: Vec, isBearded: boolean): Mesh {
  const front = isBearded ? melt(0, face, beard) : face;
  const on = (x: number, y: number, out = 0) => add(touch(front, [x, y, 0.3], [0, 0, -1]), [0, 0, out]);
  const bead = (size: Vec, at: Vec) => cast(ball(at, size), add(at, [-0.02, -0.02, -0.02]), add(at, [0.02, 0.02, 0.02]), 0.004, 44);
  const stroke = (points: [number, number][], thick: (share: number) => number, out: number) =>
    tube(points.map(([x, y]) => on(x, y, out)), thick, { sides: 5 });
  const eye = on(0.037, 1.573);
  const sparks = [eye[0] + 0.003, 0.003 - eye[0]].map((x) => bead([0.003, 0.0036, 0.002], [x, eye[1] + 0.006, eye[2] + 0.0026]));
  const brow = stroke([[0.02, 1.6055], [0.038, 1.6095], [0.056, 1.602]], (share) => mix(0.0046, 0.0026, share), -0.0024);
  const lips: [number, number][] = [[-0.024, 1.5135], [-0.013, 1.5065], [0, 1.5045], [0.013, 1.5065], [0.024, 1.5135]];
  const smile = stroke(lips, (share) => 0.0022 + 0.0012 * Math.sin(share * Math.PI), -0.0004);
  return join(
    tint(pair(bead([0.0105, 0.0145, 0.006], add(eye, [0, 0, -0.0028]))), blend("ink", "walnut", 0.25)),
    sparks,
    tint(pair(brow), hairColour),
    tint(smile, blend("walnut", "clay", isBearded ? 0 : 0.35)),
  );
}

export function glasses(colour: Vec): Mesh {
  const front = touch(face, [0.037, 1.573, 0.3], [0, 0, -1])[2] + 0.012;
  const ring = Array.from({ length: 15 }, (_, step): Vec => {
    const [x, y] = [Math.cos((step / 7) * Math.PI), Math.sin((step / 7) * Math.PI)];
    return [0.038 + x * 0.027, 1.571 + y * 0.025, front - x * 0.004];
  });
  const wire = (...points: Vec[]) => tube(points, 0.0023, { sides: 4 });
  const side = wire([0.064, 1.576, front - 0.004], [0.1, 1.578, 0.06], [0.108, 1.576, 0]);
  return tint(join(pair(join(wire(...ring), side)), wire([-0.012, 1.577, front], [0, 1.58, front + 0.003], [0.012, 1.577, front])), colour);
}
