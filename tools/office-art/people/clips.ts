import { add, ease, mix, type Vec } from "../kit/vector.ts";
import type { Clip } from "../kit/write.ts";
import { during, flat, onThigh, other, sitting, standing, step, through, toward, walk, wave, type Gait } from "./moves.ts";
import { clip, type Hand, type Stance } from "./stance.ts";

function walking(share: number): Stance {
  const [swing, over] = [Math.cos(share * Math.PI * 2), Math.sin(share * Math.PI * 2)];
  const arm = (forwards: number, sign: number): Hand => ({
    at: [sign * (24 - forwards * 2), 82 + Math.abs(forwards) * 3 + forwards * 2, 4 + forwards * 21],
    fingers: [-sign * 0.12, -1, 0.28 + forwards * 0.5],
    palm: [-sign, 0, -0.2],
    grip: 0.34,
  });
  return {
    hips: 90.6 + Math.cos((share * 2 - 0.6) * Math.PI * 2) * 1.4,
    pelvis: [3, -swing * 5, over * 2.6],
    spine: [1, swing * 11, -over * 3.4],
    head: [2 + Math.cos(share * Math.PI * 4) * 0.8, 0, 0],
    left: arm(-swing, 1),
    right: arm(swing, -1),
    leftFoot: step(share, 1),
    rightFoot: step(share + 0.5, -1),
  };
}

/** Elbows bent, leaning ahead, both feet off the ground for a moment. */
const jogging = (gait: Gait, lean: number) => (share: number): Stance => {
  const [swing, over] = [Math.cos((share - 0.04) * Math.PI * 2), Math.sin(share * Math.PI * 2)];
  const arm = (forwards: number, sign: number): Hand => ({
    at: [sign * (23 - Math.max(0, forwards) * 9), 104 + forwards * 15, 13 + forwards * 19],
    fingers: [-sign * 0.35, 0.25 + forwards * 0.4, 1],
    palm: [-sign, -0.1, 0],
    elbow: [sign * 0.5, -0.7, -1],
    grip: 0.6,
  });
  return {
    hips: 88.5 + Math.cos((share * 2 - 0.72) * Math.PI * 2) * 2.6,
    pelvis: [lean, -swing * 7, over * 2],
    spine: [lean * 0.5, swing * 14, -over * 2.5],
    head: [3 + wave(share, 2) * 0.8, 0, 0],
    left: arm(-swing, 1),
    right: arm(swing, -1),
    leftFoot: step(share, 1, gait),
    rightFoot: step(share + 0.5, -1, gait),
  };
};

/** Fingers come down one after the other, in bursts; between them the hands wait. */
const keys = (share: number, sign: number, speed = 1): Hand => {
  const burst = speed > 1 ? 1 : 0.35 + 0.65 * Math.max(0, wave(share, 2, sign * 0.06)) ** 0.5;
  const lift = [0, 1, 2, 3, 4].map((finger) => 9 + 13 * burst * Math.max(0, wave(share, 9, finger * 0.37 + sign * 0.21)));
  return {
    at: [sign * 10.5 + wave(share, 3, sign * 0.2) * 1.4, 83 + burst * 0.4 * wave(share, 9), 36.5 + wave(share, 2, sign * 0.3) * 0.6],
    fingers: [-sign * 0.2, -0.12, 1],
    palm: [0, -1, -0.1],
    elbow: [sign * 0.75, -0.8, -0.5],
    grip: 0.3,
    lift,
  };
};
const atDesk = (share: number, more: Partial<Stance> = {}): Stance =>
  sitting(share, { pelvis: [3, 0, 0], spine: [9 + wave(share, 2) * 0.5, wave(share) * 1.2, 0], left: keys(share, 1), right: keys(share, -1), ...more });

/** A cup stands in the left hand: its axis runs towards the thumb. */
const cup: Hand = { at: [17, 113, 25], fingers: [-0.55, 0.08, 0.8], palm: [-0.85, 0, -0.55], elbow: [0.4, -1, -0.3], grip: 0.62 };
const sip: Hand = { at: [12, 143.5, 20], fingers: [-0.75, 0.2, 0.28], palm: [-0.35, 0.32, -0.85], elbow: [0.85, -0.95, 0], grip: 0.62 };
/** Fingers at the lips or the chin, from the right. */
const toFace = (y: number, z: number): Hand => ({ at: [-13, y, z], fingers: [0.55, 0.72, 0.05], palm: [0.75, -0.1, -0.6], elbow: [-0.55, -1, 0.1], grip: 0.45 });
/** A bar, a rack or a parcel between both hands. */
const both = (x: number, y: number, z: number, palm: Vec, fingers: Vec, grip = 0.85, elbow: Vec = [0.7, -0.8, -0.4]): Pick<Stance, "left" | "right"> => {
  const left: Hand = { at: [x, y, z], fingers, palm, elbow, grip };
  return { left, right: other(left) };
};
const squat = (down: number, share: number, more: Partial<Stance> = {}): Stance =>
  standing(share, {
    hips: 93.4 - down * 43,
    pelvis: [2 + down * 34, 0, 0],
    spine: [2 + down * 4, 0, 0],
    head: [2 + down * 6, 0, 0],
    leftFoot: { ...flat(16, 6, 16), knee: [0.4, 0.1, 1] },
    rightFoot: { ...flat(-16, 6, 16), knee: [-0.4, 0.1, 1] },
    ...more,
  });

const moving: Clip[] = [
  clip("Walking", 1, walking, 24),
  clip("Running", 0.7, jogging({ cycle: 210, stands: 0.36, lift: 22, front: 34, width: 7 }, 8), 30),
];

const desk: Clip[] = [
  clip("Sitting Idle", 4, (share) => sitting(share, { head: [6, wave(share, 1, 0.1) * 9, wave(share) * 1.5] })),
  clip("Desk Typing", 3, (share) => atDesk(share, { head: [9 + wave(share, 3, 0.2) * 1.2, wave(share, 1, 0.3) * 7, wave(share, 2) * 0.8] })),
  clip("Desk Thinking", 4, (share) => {
    // The chin rests in one hand, the other waits on the keys; the eyes wander.
    const chin: Hand = { at: [-8.5, 99.5 + wave(share) * 0.3, 30], fingers: [0.4, 0.9, -0.1], palm: [0.1, 0.35, -1], elbow: [-0.5, -1, 0.1], grip: 0.5 };
    return atDesk(share, { spine: [14, -3, 2], head: [8 + wave(share) * 1.5, -4 + wave(share, 1, 0.3) * 9, -4], left: { ...keys(0.1, 1), lift: [0, 10 * Math.max(0, wave(share, 4)), 0, 0, 0] }, right: chin });
  }),
  clip("Desk Fast Keys", 2, (share) => atDesk(share, { spine: [14, wave(share) * 1.5, 0], head: [12 + wave(share, 4) * 1.2, wave(share, 2) * 5, 0], left: keys(share, 1, 2), right: keys(share, -1, 2) }), 24),
  clip("Desk Question", 3, (share) => {
    const up = during(share, 0.1, 0.3, 0.7, 0.92);
    const raised: Hand = { at: [-25, 168, 8], fingers: [0.05, 1, 0.08], palm: [0.15, 0, 1], elbow: [-0.8, -0.6, 0.3], grip: 0.12 };
    const waved = { ...raised, at: add(raised.at, [wave(share, 4) * 1.6 * up, 0, 0]) };
    return atDesk(share, { spine: [9 - up * 5, -up * 8, up * 3], head: [8 - up * 7, -up * 16, up * 5], right: toward(keys(0.3, -1), waved, up), left: keys(0.3, 1) });
  }),
  clip("Desk Cheer", 2, (share) => {
    const up = during(share, 0.05, 0.28, 0.72, 0.95);
    const bounce = Math.abs(wave(share, 2)) * up;
    const high: Hand = { at: [30, 172 + bounce * 5, 4], fingers: [0.2, 1, 0], palm: [-0.4, 0, 0.9], elbow: [1, -0.4, 0.1], grip: 0.75 };
    return atDesk(share, { spine: [9 - up * 12, 0, wave(share, 2) * 3 * up], head: [8 - up * 20, 0, -wave(share, 2) * 5 * up], left: toward(keys(0.3, 1), high, up), right: toward(keys(0.3, -1), other(high), up) });
  }, 20),
  clip("Desk Slump", 4, (share) => {
    // The brow lies in both hands, the shoulders hang; a sigh goes through.
    const sigh = Math.max(0, wave(share)) ** 2;
    const brow: Hand = { at: [7, 101 + sigh * 0.6, 37], fingers: [-0.2, 0.95, -0.2], palm: [-0.2, 0.15, -1], elbow: [0.7, -1, 0.2], grip: 0.25 };
    return atDesk(share, { pelvis: [6, 0, 0], spine: [27 - sigh * 2, 0, 0], head: [44 - sigh * 3, wave(share, 1, 0.3) * 2, 0], left: brow, right: other(brow) });
  }),
  clip("Gaming", 3, (share) => {
    const lean = wave(share) * 0.7 + wave(share, 3, 0.2) * 0.3;
    const mouse: Hand = { at: [-19 + wave(share, 4) * 2.4, 83, 35 + wave(share, 3, 0.1) * 1.8], fingers: [0.08, -0.12, 1], palm: [0, -1, -0.06], elbow: [-0.8, -0.8, -0.4], grip: 0.3, lift: [0, 9 * Math.max(0, wave(share, 8)), 0, 0, 0] };
    return atDesk(share, { pelvis: [5, lean * 2, 0], spine: [15 + lean, lean * 3, lean * 5], head: [10, lean * -3, lean * 7], left: { ...keys(share, 1, 2), at: [12, 83, 36] }, right: mouse });
  }, 20),
];

const bowl: Hand = { at: [13, 100, 28], fingers: [-0.7, 0.05, 0.7], palm: [-0.15, 1, 0.1], elbow: [0.7, -0.9, 0], grip: 0.4 };
const elsewhere: Clip[] = [
  clip("Meeting Listening", 4, (share) => {
    const nod = Math.max(0, wave(share, 2, 0.1)) ** 3 * during(share, 0.1, 0.2, 0.5, 0.6);
    const table: Hand = { at: [7, 80.5, 33], fingers: [-0.85, -0.05, 0.5], palm: [-0.1, -1, 0], elbow: [1, -0.4, -0.2], grip: 0.28 };
    return sitting(share, { spine: [9, 4, 0], head: [5 + nod * 9, 14 + wave(share, 1, 0.4) * 7, 3], left: table, right: other({ ...table, at: [4, 82.5, 36] }) });
  }),
  clip("Meeting Speaking", 4, (share) => {
    // Open hands that draw what is meant, one a little after the other.
    const talk = (sign: number): Hand => ({
      at: [sign * (17 + wave(share, 2, sign * 0.08) * 5), 97 + wave(share, 3, sign * 0.1) * 5, 32 + wave(share, 2, 0.3 + sign * 0.1) * 3],
      fingers: [-sign * 0.12, 0.32 + wave(share, 3, sign * 0.12) * 0.22, 1],
      palm: [-sign * 0.75, 0.6, 0],
      elbow: [sign * 0.9, -0.8, -0.3],
      grip: 0.18,
    });
    return sitting(share, { spine: [10 + wave(share, 2) * 1.5, wave(share) * 5, 0], head: [1 + wave(share, 3) * 3, wave(share, 1, 0.15) * 17, wave(share, 2) * 2], left: talk(1), right: talk(-1) });
  }),
  clip("Lounging", 5, (share) => {
    const back: Hand = { at: [34, 93, -4], fingers: [0.9, -0.1, -0.2], palm: [0, -1, 0.2], elbow: [0.7, -0.2, -1], grip: 0.25 };
    return sitting(share, { pelvis: [-17, 0, 0], spine: [-2 - wave(share) * 0.8, 5, 0], head: [8, 10 + wave(share, 1, 0.2) * 9, 4], left: back, right: other({ ...onThigh, at: [9, 64, 24] }), leftFoot: { ...flat(11, 52, 12) }, rightFoot: flat(-15, 47, 18) });
  }),
  clip("Eating Rice", 4, (share) => {
    const bite = during(share, 0.3, 0.46, 0.56, 0.72);
    const pick: Hand = { at: [-9, 106, 30], fingers: [0.45, -0.25, 0.8], palm: [0.75, -0.55, -0.2], elbow: [-0.9, -0.7, 0], grip: 0.5 };
    const mouth: Hand = { at: [-12, 109, 29], fingers: [0.62, 0.35, 0.35], palm: [0.6, -0.5, -0.6], elbow: [-1, -0.5, 0.1], grip: 0.5 };
    const stirred = { ...pick, at: add(pick.at, [wave(share, 6) * 0.8 * (1 - bite), 0, 0]) };
    return sitting(share, { spine: [13 + bite * 3, 0, 0], head: [15 - bite * 4 + Math.max(0, wave(share, 8)) * (share > 0.6 ? 1.5 : 0), 0, 0], left: { ...bowl, at: add(bowl.at, [0, bite * 4, 0]) }, right: toward(stirred, mouth, bite) });
  }),
  clip("Smoking Break", 6, (share) => {
    const up = during(share, 0.12, 0.24, 0.34, 0.46);
    const low: Hand = { at: [-15, 66.5, 28], fingers: [0.35, -0.1, 1], palm: [0.55, -0.85, 0], elbow: [-0.9, -0.5, -0.4], grip: 0.4 };
    const away = during(share, 0.46, 0.56, 0.7, 0.8);
    return sitting(share, { pelvis: [-8, 0, 0], spine: [3 - up * 2, 0, 0], head: [3 - away * 12, away * 13, 0], right: toward(low, { ...toFace(101, 20), lift: [0, 20, 20, 0, 0] }, up) });
  }),
  clip("Restroom Rest", 4, (share) => {
    const knee: Hand = { at: [9, 69, 33], fingers: [-0.7, -0.2, 0.6], palm: [-0.2, -1, 0], elbow: [1, -0.2, -0.3], grip: 0.35 };
    return sitting(share, { pelvis: [8, 0, 0], spine: [22 - wave(share) * 1, 0, 0], head: [16 + wave(share, 1, 0.3) * 4, wave(share, 1, 0.1) * 6, 0], left: knee, right: other({ ...knee, at: [7, 71, 35] }) });
  }),
];

const phone: Hand = { at: [-16, 143, 9], fingers: [0.2, 0.95, -0.1], palm: [1, -0.1, -0.15], elbow: [-0.45, -1, 0.45], grip: 0.4 };
const upright: Clip[] = [
  clip("Standing", 4, standing),
  clip("Coffee Sip", 5, (share) => {
    const high = during(share, 0.22, 0.42, 0.6, 0.8);
    return standing(share, { spine: [1.5 - high * 4, -2, -3.4], head: [6 - high * 13, high * 3 + wave(share) * 4 * (1 - high), 0], left: toward(cup, sip, high) });
  }),
  clip("Phone Chat", 4, (share) => {
    const point = during(share, 0.3, 0.42, 0.6, 0.75);
    const open: Hand = { at: [25, 103 + wave(share, 3) * 3, 24], fingers: [0.2, 0.1, 1], palm: [-0.4, 0.9, 0], elbow: [0.8, -0.9, -0.2], grip: 0.2 };
    const still: Hand = { at: [15, 112, 20], fingers: [-1, 0.05, 0.1], palm: [0, -0.3, -1], elbow: [0.9, -0.7, 0], grip: 0.3 };
    return standing(share, { head: [3 + wave(share, 2) * 1.5, wave(share) * 12, 7], left: toward(still, open, point), right: phone });
  }),
  clip("Billiards Shot", 6, (share) => {
    // Bends over the table, aims with a few short strokes, shoots, and looks after the ball.
    const low = during(share, 0.08, 0.25, 0.78, 0.95);
    const aim = wave(share, 10) * during(share, 0.26, 0.32, 0.5, 0.55) * 3;
    const shot = during(share, 0.55, 0.585, 0.72, 0.85) * 15 - during(share, 0.48, 0.545, 0.55, 0.575) * 8;
    const bridge: Hand = { at: [-4, 88, 51], fingers: [-0.1, -0.2, 1], palm: [0, -1, -0.15], elbow: [0.8, -0.7, 0], grip: 0.3 };
    const rear: Hand = { at: [-13, 100, -8 + aim + shot], fingers: [0.25, -1, 0.2], palm: [1, 0, 0.1], elbow: [-0.5, 0.5, -1], grip: 0.85 };
    const carry: Hand = { at: [13, 113, 26], fingers: [-0.7, 0.35, 0.6], palm: [-0.5, -0.2, -0.8], elbow: [0.7, -1, 0], grip: 0.8 };
    const hold: Hand = { at: [-21, 88, 14], fingers: [0.3, -0.7, 0.7], palm: [1, 0.1, 0], elbow: [-0.7, -0.8, -0.5], grip: 0.85 };
    return standing(share, { hips: 93 - low * 9, pelvis: [low * 30, low * -8, 0], spine: [2 + low * 22, low * -6, 0], head: [2 + low * 10, low * 4, 0], left: toward(carry, bridge, low), right: toward(hold, rear, low), leftFoot: flat(11, 22, 8), rightFoot: flat(-14, -4, 28) });
  }),
  clip("Cue Resting", 5, (share) => {
    // The cue stands on the floor beside the right foot; the eyes follow the other one's ball.
    const hold: Hand = { at: [-29, 112 + wave(share) * 0.3, 20], fingers: [0.45, 0.12, 0.9], palm: [0.9, 0, -0.45], elbow: [-0.8, -0.9, -0.3], grip: 0.85 };
    return standing(share, { spine: [3, -3, -3], head: [9, wave(share, 1, 0.2) * 14, 2], right: hold });
  }),
  clip("Basketball Dribble", 2, (share) => {
    // The ball meets the hand twice; the hand gives way and pushes.
    const push = Math.cos(share * Math.PI * 4);
    const hand: Hand = { at: [-22, 92 + push * 7, 26], fingers: [0.15, -0.12 - push * 0.18, 1], palm: [0.05, -1, -0.1], elbow: [-0.9, -0.7, -0.5], grip: 0.16 };
    const guard: Hand = { at: [27, 103, 22], fingers: [-0.2, 0.35, 1], palm: [-0.8, -0.3, 0], elbow: [0.9, -0.8, -0.3], grip: 0.2 };
    return squat(0.24 + push * 0.025, share, { head: [4, wave(share) * 12, 0], left: guard, right: hand });
  }, 20),
  clip("Guitar Strum", 3, (share) => {
    const stroke = wave(share, 6);
    const neck: Hand = { at: [28 + wave(share, 1) * 1.5, 119, 21], fingers: [-0.45, 0.6, -0.35], palm: [-0.45, 0.35, -0.8], elbow: [0.6, -1, 0.2], grip: 0.62, lift: [0, 9 * Math.max(0, wave(share, 3)), 0, 9 * Math.max(0, -wave(share, 3)), 0] };
    const strum: Hand = { at: [-6, 103 + stroke * 4.5, 24], fingers: [0.85, -0.35 - stroke * 0.22, -0.1], palm: [0, -0.15, -1], elbow: [-1, -0.5, 0], grip: 0.4 };
    return standing(share, { pelvis: [0, 0, wave(share, 2) * 2.4], spine: [5, 4, wave(share, 2) * -2.6], head: [13 + wave(share, 6) * 2, 14, 4], left: neck, right: strum });
  }, 20),
  clip("Parcel Receive", 3, (share) => {
    const taken = ease((share - 0.25) / 0.3) * (1 - ease((share - 0.82) / 0.18));
    const [reach, close] = [both(22, 103, 42, [-1, 0, 0], [-0.1, 0.05, 1], 0.12), both(22, 104, 27, [-1, 0.1, 0], [-0.1, 0.05, 1], 0.12)];
    return standing(share, { pelvis: [4 - taken * 7, 0, 0], spine: [4 - taken * 5, 0, 0], head: [10 - during(share, 0.55, 0.65, 0.75, 0.85) * 9, 0, 0], left: toward(reach.left, close.left, taken), right: toward(reach.right, close.right, taken) });
  }),
  clip("Window Gaze", 5, (share) => {
    // Hands behind the back, up on the toes once and down again.
    const toes = during(share, 0.55, 0.66, 0.7, 0.8);
    const back: Hand = { at: [4, 93, -17], fingers: [-0.9, -0.4, 0], palm: [0, 0.1, -1], elbow: [0.9, 0.1, -0.7], grip: 0.4 };
    const foot = (x: number) => ({ ...flat(x, 9, 9), pitch: toes * 13 });
    return standing(share, { hips: 93.4 + toes * 2.6, pelvis: [-1, 0, 0], spine: [-2 - wave(share), 0, 0], head: [-2, wave(share) * 17, 0], left: back, right: other({ ...back, at: [3, 90, -19] }), leftFoot: foot(11), rightFoot: foot(-11) });
  }),
  clip("Cat Petting", 4, (share) => {
    // Down on one knee; the hand strokes from the head to the tail, and lifts on its way back.
    const [along, lifted] = [Math.cos(share * Math.PI * 4), Math.max(0, Math.sin(share * Math.PI * 4))];
    const stroke: Hand = { at: [-9 - along * 8, 27 + lifted * 5, 45], fingers: [0.35, -0.3, 0.9], palm: [0, -1, -0.25], elbow: [-0.8, 0.3, -0.4], grip: 0.16 };
    const knee: Hand = { at: [12, 55, 28], fingers: [-0.35, -0.35, 0.9], palm: [0, -1, 0], elbow: [1, 0.1, -0.4], grip: 0.25 };
    return standing(share, { hips: 47, pelvis: [15, 0, 0], spine: [20, -6, 0], head: [26, -5 - along * 4, 4], left: knee, right: stroke, leftFoot: { ...flat(13, 25, 8), knee: [0.25, 0.9, 1] }, rightFoot: { at: [-11, 2.6, -27], pitch: 48, out: 4, knee: [-0.2, -1, 0.6] } });
  }),
  clip("Whiteboard Notes", 4, (share) => {
    const line = share * 2 % 1;
    const back = ease((line - 0.84) / 0.16);
    const across = mix(-28, 3, ease(line / 0.84) * (1 - back) );
    const write: Hand = { at: [across, 143 - 6 * during(share, 0.42, 0.5, 0.92, 1) + wave(share, 18) * 1.3 * (1 - back), 35 - back * 5], fingers: [0.15, 0.45, 0.85], palm: [0.75, -0.6, 0.1], elbow: [-0.8, -1, 0], grip: 0.55 };
    return standing(share, { spine: [2, across * 0.2, 0], head: [-4, across * 0.35, 0], right: write });
  }),
  clip("Snack Bite", 4, (share) => {
    const bite = during(share, 0.18, 0.32, 0.4, 0.54);
    const chew = Math.max(0, wave(share, 10)) * during(share, 0.42, 0.5, 0.85, 0.95);
    const low: Hand = { at: [-18, 107, 25], fingers: [0.45, 0.3, 0.85], palm: [0.8, 0.1, -0.5], elbow: [-0.6, -1, -0.2], grip: 0.55 };
    return standing(share, { head: [3 + bite * 5 + chew * 1.8, wave(share) * 7 * (1 - bite), 0], right: toward(low, toFace(138.5, 19), bite) });
  }),
];

const lying: Stance = {
  hips: 11,
  pelvis: [-88, 0, 0],
  spine: [-2, 0, 0],
  head: [-84, 0, 0],
  left: { at: [36, 7, -38], fingers: [0.7, 0, 0.7], palm: [0, 1, 0], elbow: [1, 0.1, 0.2], grip: 0.3 },
  right: { at: [-40, 7, -52], fingers: [-0.9, 0, 0.2], palm: [0, 1, 0], elbow: [-1, 0.1, 0.2], grip: 0.3 },
  leftFoot: { at: [14, 19, 86], pitch: -72, out: 18, knee: [0.3, 1, 0.1] },
  rightFoot: { at: [-16, 19, 82], pitch: -70, out: 24, knee: [-0.3, 1, 0.1] },
};
const sport: Clip[] = [
  clip("Treadmill Jog", 0.8, jogging({ cycle: 185, stands: 0.4, lift: 17, front: 35, width: 7.5 }, 5), 30),
  clip("Barbell Lift", 4, (share) => {
    // From the thighs to the shoulders, over the head, and the same way back.
    const [clean, press] = [during(share, 0.08, 0.26, 0.74, 0.92), during(share, 0.34, 0.5, 0.56, 0.7)];
    const thigh = both(31, 84, 20, [-0.1, 0, -1], [0, -1, 0.15]);
    const rack = both(31, 133, 19, [0, -0.35, 1], [0, 1, 0.2], 0.85, [0.5, -1, 0.5]);
    const top = both(31, 179, 7, [0, 0, 1], [0, 1, 0.1], 0.85, [1, -0.3, 0.4]);
    const dip = during(share, 0.08, 0.16, 0.18, 0.28) * 0.16 + during(share, 0.3, 0.35, 0.36, 0.42) * 0.1;
    const hand = (side: "left" | "right") => toward(toward(thigh[side], rack[side], clean), top[side], press);
    return squat(dip, share, { head: [1 - press * 7, 0, 0], left: hand("left"), right: hand("right") });
  }, 20),
  clip("Squats", 3, (share) => {
    const down = (1 - Math.cos(share * Math.PI * 2)) / 2;
    const ahead = both(9 + (1 - down) * 12, mix(84, 124 - 36, down) + Math.sin(down * Math.PI) * 14, 10 + down * 42, [-0.3, -1, 0], [-0.1, -1 + down, 0.2 + down], 0.2);
    return squat(down, share, { ...ahead });
  }),
  clip("Star Jumps", 1.5, (share) => {
    const open = (1 - Math.cos(share * Math.PI * 2)) / 2;
    const air = Math.abs(Math.sin(share * Math.PI * 2)) ** 0.8;
    const arc = mix(-1.35, 1.25, open);
    const hand: Hand = { at: [19 + Math.cos(arc) * 47, 136 + Math.sin(arc) * 48, 2], fingers: [Math.cos(arc), Math.sin(arc), 0], palm: [Math.sin(arc), -Math.cos(arc), 0.2], elbow: [0.3, -0.6, -1], grip: 0.12 };
    const foot = (side: number) => ({ at: [side * mix(8, 30, open), 2.6 + air * 9, 5] as Vec, pitch: air * 26, out: 8 });
    return standing(share, { hips: 90 - open * 3.5 + air * 9, pelvis: [1, 0, 0], spine: [1, 0, 0], head: [0, 0, 0], left: hand, right: other(hand), leftFoot: foot(1), rightFoot: foot(-1) });
  }, 24),
  clip("Stretching", 5, (share) => {
    // Up and long, over to one side, over to the other.
    const up = during(share, 0.02, 0.16, 0.84, 0.98);
    const aside = during(share, 0.18, 0.34, 0.4, 0.52) - during(share, 0.5, 0.64, 0.7, 0.84);
    const high: Hand = { at: [6 - aside * 25, 182 - Math.abs(aside) * 6, 0], fingers: [-0.6, 0.8, 0], palm: [0, 1, 0], elbow: [1, -0.2, 0.2], grip: 0.3 };
    const mirror: Hand = { ...other(high), at: [-6 - aside * 25, 182 - Math.abs(aside) * 6, 0] };
    const rest = standing(share);
    // Past the shoulders, not through them.
    const lifted = (from: Hand, to: Hand, side: number): Hand => {
      const hand = toward(from, to, up);
      return { ...hand, at: add(hand.at, [side * 190 * up * (1 - up), 0, 8 * up * (1 - up)]) };
    };
    return { ...rest, pelvis: [0, 0, -aside * 4], spine: [-up * 3, 0, aside * 25], head: [-up * 5, 0, aside * 17], left: lifted(rest.left, high, 1), right: lifted(rest.right, mirror, -1), leftFoot: flat(14, 8), rightFoot: flat(-14, 8) };
  }),
  clip("Push Ups", 2.5, (share) => {
    const down = (1 - Math.cos(share * Math.PI * 2)) / 2;
    const hand: Hand = { at: [25, 4.2, 41], fingers: [-0.12, 0, 1], palm: [0, -1, 0], elbow: [0.75, 0.35, -0.8], grip: 0.05 };
    const toes = (side: number) => ({ at: [side * 9, 2.6, -84] as Vec, pitch: 68, out: 2, knee: [0, -1, 0.1] as Vec });
    return { hips: mix(35, 23, down), pelvis: [mix(74, 83, down), 0, 0], spine: [2, 0, 0], head: [mix(52, 60, down), 0, 0], left: hand, right: other(hand), leftFoot: toes(1), rightFoot: toes(-1) };
  }, 20),
];

const hit = standing(0, {
  hips: 88, pelvis: [-14, -12, 0], spine: [-13, -10, 6], head: [12, 14, -8], leftFoot: flat(14, 20, 20), rightFoot: { ...flat(-13, -20, 16), pitch: 24 },
  left: { at: [40, 128, 22], fingers: [0.6, 0.6, 0.5], palm: [-0.3, -0.2, 1], grip: 0.1 },
  right: { at: [-42, 116, 16], fingers: [-0.6, 0.4, 0.6], palm: [0.3, -0.3, 1], grip: 0.1 },
});
const flying: Stance = { ...hit, hips: 74, pelvis: [-52, -8, 6], spine: [-8, 0, 0], head: [-28, 0, 0], leftFoot: { at: [16, 62, 58], pitch: -30, out: 14 }, rightFoot: { at: [-15, 44, 64], pitch: -20, out: 14 } };
const sat: Stance = {
  ...sitting(0), hips: 12, pelvis: [-14, 0, 0], spine: [16, 0, 0], head: [14, 0, 0],
  left: { at: [27, 5, -20], fingers: [0.3, 0, -1], palm: [0, -1, 0], elbow: [0.6, 0.4, -0.7], grip: 0.08 },
  right: { at: [-26, 5, -17], fingers: [-0.3, 0, -1], palm: [0, -1, 0], elbow: [-0.6, 0.4, -0.7], grip: 0.08 },
  leftFoot: { ...flat(13, 50, 10), knee: [0.2, 1, 0.4] }, rightFoot: { ...flat(-14, 44, 14), knee: [-0.2, 1, 0.4] },
};
const crouched = squat(0.9, 0, { left: { at: [20, 40, 34], fingers: [-0.1, -0.6, 0.8], palm: [0, -1, 0], grip: 0.2 }, right: { at: [-18, 44, 36], fingers: [0.1, -0.6, 0.8], palm: [0, -1, 0], grip: 0.2 }, head: [14, 0, 0] });

export const clips: Clip[] = [...moving, ...desk, ...elsewhere, ...upright, ...sport];

/** What can happen in the street, on days when the town plays. */
export const streetClips: Clip[] = [
  clip("Struck", 0.6, (share) => through(share, [[0, standing(0)], [0.45, hit], [1, standing(0)]]), 24),
  clip("Thrown", 0.8, (share) => through(share, [[0, hit], [0.5, flying], [1, lying]]), 24),
  clip("Lying", 1, (share) => ({ ...lying, spine: [-2 - wave(share) * 0.8, 0, 0] })),
  clip("Getting Up", 2, (share) => through(share, [[0, lying], [0.32, sat], [0.62, crouched], [1, standing(0)]])),
  clip("Zombie March", 1.2, (share) => {
    const gait = { ...walk, cycle: 62, lift: 4, front: 20, width: 10 };
    const reach = (sign: number): Hand => ({ at: [sign * 17, 128 + wave(share, 1, sign * 0.13) * 5, 47], fingers: [-sign * 0.06, -0.35, 1], palm: [0, -1, -0.3], elbow: [sign * 0.7, -0.6, 0], grip: 0.3 });
    return { hips: 90 + wave(share, 2) * 0.8, pelvis: [7, wave(share) * 6, wave(share, 1, 0.25) * 6], spine: [9, wave(share) * -6, wave(share, 1, 0.25) * -10], head: [-4, wave(share) * 5, 17 + wave(share, 1, 0.1) * 6], left: reach(1), right: reach(-1), leftFoot: step(share, 1, gait), rightFoot: { ...step(share + 0.5, -1, { ...gait, lift: 1.2 }), out: 24 } };
  }, 20),
];
