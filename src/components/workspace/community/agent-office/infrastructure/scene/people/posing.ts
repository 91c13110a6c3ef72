import { MOVING_CLIPS } from "./motions.ts";
import { POSE_FRAMES_PER_SECOND, type PoseClip, type PoseMixer } from "./poses.ts";

/** From one clip to the next: as long as the farthest joint needs at this speed, within these limits. */
const BLEND_METRES_PER_SECOND = 1;
const [SHORTEST_BLEND, LONGEST_BLEND] = [0.28, 1.1];
/** Joints by which one sees how far two poses are apart. */
const EXTREMES = ["Head", "LeftHand", "RightHand", "LeftFoot", "RightFoot", "LeftLeg", "RightLeg", "Hips"];

/** How a figure moves. */
export interface Posed {
  /** Its pose among those of all. */
  row: number;
  clip: string;
  /** The pose from which it goes over to its clip, from when on, and for how many seconds. */
  before?: PoseClip | undefined;
  changedAt: number;
  blendSeconds: number;
  /** How much is left of that pose. */
  left: number;
  /** How many seconds of its clip had passed, at which time, and how fast it has played from then on. */
  played: number;
  since: number;
  playedRate: number;
  /** How far through its clip it is, where that follows what happens and not the clock. */
  share?: number | undefined;
  /** How fast its clip plays. */
  rate?: number | undefined;
  /** How far through its clip it was seen last. */
  at: number;
  /** Seconds on the office's clock, when it last got a pose. */
  posedAt: number;
  /** It walks, or goes over from one clip to the next: that has to be smooth. */
  isBusy: boolean;
}
export const newlyPosed = (row: number, clip: string): Posed => ({
  row,
  clip,
  changedAt: -Infinity,
  blendSeconds: 0,
  left: 0,
  // Not all breathe at once.
  played: (row * 2.639) % 7,
  since: 0,
  playedRate: 1,
  at: 0,
  posedAt: -Infinity,
  isBusy: true,
});

/** Writes everybody's pose, and lets nobody jump from one into another. */
export class Posing {
  readonly mixer: PoseMixer;
  /** A row for each figure: 16 numbers a bone, and one bone to spare. */
  readonly poses: Float32Array;
  readonly #clipOf: (name: string) => PoseClip | undefined;
  readonly #joints: readonly number[];
  /** Poses that were really mixed. */
  mixed = 0;

  constructor(mixer: PoseMixer, figures: number, clipOf: (name: string) => PoseClip | undefined) {
    this.mixer = mixer;
    this.poses = new Float32Array((mixer.bones.length + 1) * 16 * figures);
    this.#clipOf = clipOf;
    this.#joints = EXTREMES.map((joint) => mixer.bones.findIndex(({ name }) => name === joint));
  }

  /**
   * Begins with another clip. What was seen last is held and fades, also when that is in the middle of a change. Without a
   * time the new pose is there at once.
   */
  change(figure: Posed, next: Pick<Posed, "clip" | "share" | "rate">, seconds: number | undefined): void {
    const { clip, share, rate } = next;
    Object.assign(figure, { isBusy: true });
    if (seconds === undefined || figure.posedAt === -Infinity) {
      Object.assign(figure, { clip, share, rate, before: undefined, left: 0 });
      return;
    }
    const places = () => this.#joints.map((joint) => this.mixer.boneAt(joint));
    this.#mix(figure, figure.posedAt);
    const [before, from] = [this.mixer.held(), places()];
    // A gesture begins at its beginning.
    Object.assign(figure, { clip, share, rate, before: undefined, played: 0, since: seconds, playedRate: rate ?? 1 });
    this.#mix(figure, seconds);
    const farthest = Math.max(
      ...places().map(([x, y, z], index) => Math.hypot(x - from[index]![0], y - from[index]![1], z - from[index]![2])),
    );
    // Bones are counted in centimetres.
    const needed = farthest / 100 / BLEND_METRES_PER_SECOND;
    // What happens to somebody is over before a slow change would show it.
    const clipSeconds = (this.#clipOf(clip)?.frames ?? 0) / POSE_FRAMES_PER_SECOND;
    const longest = share === undefined ? LONGEST_BLEND : Math.min(LONGEST_BLEND, clipSeconds / 3);
    const blendSeconds = Math.min(longest, Math.max(SHORTEST_BLEND, needed));
    // The change began when the figure was seen last: where frames are rare, it would else show the pose before all the time.
    Object.assign(figure, { before, blendSeconds, changedAt: figure.posedAt, left: 1 });
  }

  /** False while its clip isn't known. */
  pose(figure: Posed, seconds: number): boolean {
    const left = this.#mix(figure, seconds);
    if (left === undefined) return false;
    if (left === 0) figure.before = undefined;
    Object.assign(figure, { left, posedAt: seconds, isBusy: left > 0 || MOVING_CLIPS.has(figure.clip) });
    return true;
  }

  #mix(figure: Posed, seconds: number): number | undefined {
    const { row, clip, before, changedAt, blendSeconds, share } = figure;
    const now = this.#clipOf(clip);
    if (!now) return undefined;
    const left = before ? 1 - Math.min(1, Math.max(0, (seconds - changedAt) / blendSeconds)) : 0;
    const frame =
      share === undefined
        ? remainder(playedSeconds(figure, seconds) * POSE_FRAMES_PER_SECOND, now.frames)
        : Math.min(now.frames - 1, share * now.frames);
    const stride = (this.mixer.bones.length + 1) * 16;
    this.mixer.write(now, frame, before ?? now, 0, smooth(left), this.poses, row * stride);
    figure.at = frame / now.frames;
    this.mixed++;
    return left;
  }
}

/** Whoever gets faster goes on from the same point of the clip. */
function playedSeconds(figure: Posed, seconds: number): number {
  const { rate = 1, playedRate } = figure;
  if (rate !== playedRate) {
    const played = figure.played + (seconds - figure.since) * playedRate;
    Object.assign(figure, { played, since: seconds, playedRate: rate });
  }
  return figure.played + (seconds - figure.since) * rate;
}
/** Whoever steps back plays the walk backwards. */
const remainder = (value: number, of: number) => ((value % of) + of) % of;

export const smooth = (share: number): number => share * share * (3 - 2 * share);
