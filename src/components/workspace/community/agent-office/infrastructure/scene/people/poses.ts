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
    for (let index = 0; index < this.bones.length; index++) {
      const { inverse } = this.bones[index]!;
      const own = index * 16;
      for (let row = 0; row < 16; row += 4) {
        const a = inverse[row]!;
        const b = inverse[row + 1]!;
        const c = inverse[row + 2]!;
        const isPlace = row === 12 ? 1 : 0;
        const target = at + own + row;
        out[target] = a * world[own]! + b * world[own + 4]! + c * world[own + 8]! + isPlace * world[own + 12]!;
        out[target + 1] = a * world[own + 1]! + b * world[own + 5]! + c * world[own + 9]! + isPlace * world[own + 13]!;
        out[target + 2] = a * world[own + 2]! + b * world[own + 6]! + c * world[own + 10]! + isPlace * world[own + 14]!;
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

  // No tuples from here on: this runs for each bone of each figure in each picture, and they would all be thrown away.
  #mix(from: PoseClip, fromFrame: number, to: PoseClip, toFrame: number, weight: number): void {
    const turns = this.#turns;
    const first = cursor(from, fromFrame, turns.length);
    const second = weight > 0 ? cursor(to, toFrame, turns.length) : first;
    const [one, other] = [from.rotations, to.rotations];
    for (let at = 0; at < turns.length; at += 4) {
      let x = valueAt(one, first, at);
      let y = valueAt(one, first, at + 1);
      let z = valueAt(one, first, at + 2);
      let w = valueAt(one, first, at + 3);
      if (weight > 0) {
        const x2 = valueAt(other, second, at);
        const y2 = valueAt(other, second, at + 1);
        const z2 = valueAt(other, second, at + 2);
        const w2 = valueAt(other, second, at + 3);
        // Both signs of a quaternion mean the same turn; the nearer one is the short way.
        const near = x * x2 + y * y2 + z * z2 + w * w2;
        let share = weight;
        let rest = 1 - weight;
        if (near < 0.95 && near > -0.95) {
          // A straight line between far turns would hurry through its middle.
          const angle = Math.acos(Math.abs(near));
          share = Math.sin(weight * angle);
          rest = Math.sin(rest * angle);
        }
        if (near < 0) share = -share;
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
    for (let index = 0; index < this.bones.length; index++) {
      const { parent, place } = this.bones[index]!;
      const own = index * 16;
      const x = turns[index * 4]!;
      const y = turns[index * 4 + 1]!;
      const z = turns[index * 4 + 2]!;
      const w = turns[index * 4 + 3]!;
      const m0 = 1 - 2 * (y * y + z * z);
      const m1 = 2 * (x * y + z * w);
      const m2 = 2 * (z * x - y * w);
      const m3 = 2 * (x * y - z * w);
      const m4 = 1 - 2 * (z * z + x * x);
      const m5 = 2 * (y * z + x * w);
      const m6 = 2 * (z * x + y * w);
      const m7 = 2 * (y * z - x * w);
      const m8 = 1 - 2 * (y * y + x * x);
      if (parent < 0) {
        world.set([m0, m1, m2, 0, m3, m4, m5, 0, m6, m7, m8, 0], own);
        world.set(this.#hips, own + 12);
        continue;
      }
      const up = parent * 16;
      const px = place[0]!;
      const py = place[1]!;
      const pz = place[2]!;
      for (let column = 0; column < 3; column++) {
        const a = world[up + column]!;
        const b = world[up + 4 + column]!;
        const c = world[up + 8 + column]!;
        world[own + column] = m0 * a + m1 * b + m2 * c;
        world[own + 4 + column] = m3 * a + m4 * b + m5 * c;
        world[own + 8 + column] = m6 * a + m7 * b + m8 * c;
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
function valueAt(rotations: Float32Array, { here, next, share }: Cursor, at: number): number {
  const value = rotations[here + at]!;
  return value + (rotations[next + at]! - value) * share;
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
