/** A bone of the skeleton that all figures share, parents first. */
export interface PoseBone {
  name: string;
  parent: number;
  place: readonly number[];
  /** From the body as it was modelled into the bone's own frame. */
  inverse: ArrayLike<number>;
}
/** A clip as a table: for each frame the turns of all bones, and where the hips are. */
export interface PoseClip {
  name: string;
  frames: number;
  rotations: Float32Array;
  hips: Float32Array;
  /** How high over the ground the lower foot is. Without it nobody cares for the ground between two clips. */
  soles?: Float32Array;
}
export const POSE_FRAMES_PER_SECOND = 30;

/** Mixes poses for a whole crowd. Plain arithmetic: a hundred figures cost less than one does in the engine. */
export class PoseMixer {
  readonly bones: readonly PoseBone[];
  readonly #world: Float32Array;
  readonly #turns: Float32Array;
  readonly #hips = new Float32Array(3);
  /** Feet, and how high each is when its sole stands on the ground. */
  readonly #feet: readonly { at: number; rest: number }[];

  constructor(bones: readonly PoseBone[]) {
    this.bones = bones;
    this.#world = new Float32Array(bones.length * 16);
    this.#turns = new Float32Array(bones.length * 4);
    const heightOf = (index: number): number => {
      const { place: own, parent } = bones[index]!;
      return own[1]! + (parent < 0 ? 0 : heightOf(parent));
    };
    this.#feet = bones.flatMap(({ name }, index) =>
      /(Foot|ToeBase)$/.test(name) ? [{ at: index * 16 + 13, rest: heightOf(index) }] : [],
    );
  }

  /** Writes how the body's skin moves between two clips, 16 numbers for each bone, into `out` from `at` on. */
  write(
    from: PoseClip,
    fromFrame: number,
    to: PoseClip,
    toFrame: number,
    weight: number,
    out: Float32Array,
    at: number,
  ): void {
    this.#mix(from, fromFrame, to, toFrame, weight);
    this.#stand();
    if (weight > 0 && from.soles && to.soles) {
      const wanted =
        soleAt(from.soles, from.frames, fromFrame) * (1 - weight) + soleAt(to.soles, to.frames, toFrame) * weight;
      this.#lift(wanted - this.#sole());
    }
    const world = this.#world;
    for (const [index, { inverse }] of this.bones.entries()) {
      const own = index * 16;
      for (let row = 0; row < 4; row++) {
        const [a, b, c] = [inverse[row * 4]!, inverse[row * 4 + 1]!, inverse[row * 4 + 2]!];
        const isPlace = row === 3 ? 1 : 0;
        const target = at + own + row * 4;
        for (let column = 0; column < 3; column++)
          out[target + column] =
            a * world[own + column]! +
            b * world[own + 4 + column]! +
            c * world[own + 8 + column]! +
            isPlace * world[own + 12 + column]!;
        out[target + 3] = isPlace;
      }
    }
  }

  /** Where a bone of the pose written last is, in the figure's own frame. */
  boneAt(index: number): [x: number, y: number, z: number] {
    const own = index * 16 + 12;
    return [this.#world[own]!, this.#world[own + 1]!, this.#world[own + 2]!];
  }

  /** Its place and turn as a matrix. */
  frameOf(index: number): Float32Array {
    const frame = this.#world.slice(index * 16, index * 16 + 16);
    frame[15] = 1;
    return frame;
  }

  /** The pose written last, as a clip that stands still. */
  held(): PoseClip {
    const soles = Float32Array.of(this.#sole());
    return { name: "held", frames: 1, rotations: this.#turns.slice(), hips: this.#hips.slice(), soles };
  }

  /** Learns from a clip's turns how its feet meet the ground. */
  withSoles(clip: PoseClip): PoseClip {
    const soles = new Float32Array(clip.frames);
    for (let frame = 0; frame < clip.frames; frame++) {
      this.#mix(clip, frame, clip, frame, 0);
      this.#stand();
      soles[frame] = this.#sole();
    }
    return { ...clip, soles };
  }

  #sole(): number {
    let lowest = Infinity;
    for (const { at, rest } of this.#feet) lowest = Math.min(lowest, this.#world[at]! - rest);
    return lowest === Infinity ? 0 : lowest;
  }

  /** Between standing and sitting legs would reach into the floor: turns that are mixed don't know of it. */
  #lift(by: number): void {
    this.#hips[1] = this.#hips[1]! + by;
    for (let at = 13; at < this.#world.length; at += 16) this.#world[at] = this.#world[at]! + by;
  }

  #mix(from: PoseClip, fromFrame: number, to: PoseClip, toFrame: number, weight: number): void {
    const turns = this.#turns;
    const first = cursor(from, fromFrame, turns.length);
    const second = weight > 0 ? cursor(to, toFrame, turns.length) : first;
    for (let at = 0; at < turns.length; at += 4) {
      let [x, y, z, w] = turnAt(from.rotations, first, at);
      if (weight > 0) {
        const [x2, y2, z2, w2] = turnAt(to.rotations, second, at);
        // Both signs of a quaternion mean the same turn; the nearer one is the short way.
        const share = x * x2 + y * y2 + z * z2 + w * w2 < 0 ? -weight : weight;
        const rest = 1 - weight;
        x = x * rest + x2 * share;
        y = y * rest + y2 * share;
        z = z * rest + z2 * share;
        w = w * rest + w2 * share;
      }
      const length = 1 / Math.sqrt(x * x + y * y + z * z + w * w);
      turns[at] = x * length;
      turns[at + 1] = y * length;
      turns[at + 2] = z * length;
      turns[at + 3] = w * length;
    }
    for (let part = 0; part < 3; part++) {
      const own = hipsAt(from.hips, first, part);
      this.#hips[part] = weight > 0 ? own + (hipsAt(to.hips, second, part) - own) * weight : own;
    }
  }

  #stand(): void {
    const world = this.#world;
    const turns = this.#turns;
    for (const [index, { parent, place }] of this.bones.entries()) {
      const own = index * 16;
      const turn = index * 4;
      const m = matrixRows(turns[turn]!, turns[turn + 1]!, turns[turn + 2]!, turns[turn + 3]!);
      if (parent < 0) {
        for (let row = 0; row < 3; row++)
          for (let column = 0; column < 3; column++) world[own + row * 4 + column] = m[row * 3 + column]!;
        world.set(this.#hips, own + 12);
        continue;
      }
      const up = parent * 16;
      const [px, py, pz] = place as [number, number, number];
      for (let column = 0; column < 3; column++) {
        const [a, b, c] = [world[up + column]!, world[up + 4 + column]!, world[up + 8 + column]!];
        for (let row = 0; row < 3; row++)
          world[own + row * 4 + column] = m[row * 3]! * a + m[row * 3 + 1]! * b + m[row * 3 + 2]! * c;
        world[own + 12 + column] = px * a + py * b + pz * c + world[up + 12 + column]!;
      }
    }
  }
}

interface Cursor {
  here: number;
  next: number;
  share: number;
  hips: number;
  nextHips: number;
}
function cursor({ frames }: PoseClip, frame: number, stride: number): Cursor {
  const whole = Math.floor(frame);
  const [here, next] = [whole % frames, (whole + 1) % frames];
  return { here: here * stride, next: next * stride, share: frame - whole, hips: here * 3, nextHips: next * 3 };
}
const turn: [number, number, number, number] = [0, 0, 0, 1];
function turnAt(rotations: Float32Array, { here, next, share }: Cursor, at: number) {
  for (let part = 0; part < 4; part++) {
    const value = rotations[here + at + part]!;
    turn[part] = value + (rotations[next + at + part]! - value) * share;
  }
  return turn;
}
function hipsAt(hips: Float32Array, { hips: here, nextHips: next, share }: Cursor, part: number): number {
  const value = hips[here + part]!;
  return value + (hips[next + part]! - value) * share;
}
function soleAt(soles: Float32Array, frames: number, frame: number): number {
  const whole = Math.floor(frame);
  const value = soles[whole % frames]!;
  return value + (soles[(whole + 1) % frames]! - value) * (frame - whole);
}
const rows = new Float32Array(9);
function matrixRows(x: number, y: number, z: number, w: number): Float32Array {
  rows[0] = 1 - 2 * (y * y + z * z);
  rows[1] = 2 * (x * y + z * w);
  rows[2] = 2 * (z * x - y * w);
  rows[3] = 2 * (x * y - z * w);
  rows[4] = 1 - 2 * (z * z + x * x);
  rows[5] = 2 * (y * z + x * w);
  rows[6] = 2 * (z * x + y * w);
  rows[7] = 2 * (y * z - x * w);
  rows[8] = 1 - 2 * (y * y + x * x);
  return rows;
}
