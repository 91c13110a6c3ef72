/** How one kind of glow looks and moves. Times in seconds, sizes relative to the line. */
export type VoiceGlowTuning = {
  /** Softer than this counts as silence. */
  noiseFloor: number;
  attack: number;
  release: number;
  flow: number;
  lobeSpacing: number;
  idle: number;
  strength: number;
  reach: number;
  spread: number;
  bend: number;
  distortion: number;
  verticalOffset: number;
  softness: number;
  haloSpread: number;
  haloStrength: number;
  lineThickness: number;
  hueShift: number;
};
type Bands = readonly [number, number, number];

export type VoiceGlowFrame = {
  time: number;
  energy: number;
  idleLevel: number;
  bands: Bands;
  phase: number;
  /** What is in effect; it glides towards the preset. */
  tuning: VoiceGlowTuning;
};

export const CHAT_INPUT_GLOW: VoiceGlowTuning = {
  noiseFloor: 0.05,
  attack: 0.06,
  release: 0.28,
  flow: 0.9,
  lobeSpacing: 0.7,
  idle: 0.2,
  strength: 1,
  reach: 1.1,
  spread: 0.15,
  bend: 0.35,
  distortion: 0.02,
  verticalOffset: 0,
  softness: 1,
  haloSpread: 1,
  haloStrength: 0.5,
  lineThickness: 1.1,
  hueShift: 0,
};

/** After so many lobes the light looks as it did. */
export const LOBE_SPAN = 4;
const LONGEST_STEP = 0.05;

export const restingVoiceGlow = (tuning: VoiceGlowTuning): VoiceGlowFrame => ({
  time: 0,
  energy: 0,
  idleLevel: 0,
  bands: [0, 0, 0],
  phase: 0,
  tuning,
});

const bounded = (level: number) => (Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : 0);
const shapeVoiceGlowInput = (input: number, noiseFloor: number) => bounded((input - noiseFloor) / (1 - noiseFloor));
const idleVoiceGlowLevel = (time: number) => 0.22 + 0.06 * Math.sin(time * 1.7);
const followVoiceGlow = (from: number, to: number, dt: number, attack: number, release: number) =>
  from + (to - from) * (1 - Math.exp(-dt / Math.max(to > from ? attack : release, 0.001)));

const levelOf = ({ energy, idleLevel }: VoiceGlowFrame) => energy + (1 - energy) * idleLevel;

/** One step of a light that goes on through silence, a release and the next press. */
export function advanceVoiceGlow(
  previous: VoiceGlowFrame,
  raw: number,
  elapsedMs: number,
  reducedMotion: boolean,
  preset: VoiceGlowTuning,
): VoiceGlowFrame {
  if (!(elapsedMs > 0) || !Number.isFinite(elapsedMs)) return previous;
  const dt = Math.min(elapsedMs / 1000, LONGEST_STEP);
  const time = previous.time + dt;
  const input = bounded(raw);
  const { attack, release, noiseFloor } = preset;

  const follow = (from: number, level: number, floor: number, softer: number) =>
    followVoiceGlow(from, shapeVoiceGlowInput(level, floor), dt, attack, softer);
  const heard = [input, input * (0.72 + 0.28 * Math.sin(9.1 * time)), input * (0.6 + 0.4 * Math.sin(13.7 * time + 2))];
  const band = (at: 0 | 1 | 2) => follow(previous.bands[at], heard[at] ?? 0, noiseFloor * 0.6, release * 1.15);

  const tuning = { ...preset };
  if (!reducedMotion) {
    for (const name of Object.keys(preset) as (keyof VoiceGlowTuning)[])
      tuning[name] = followVoiceGlow(previous.tuning[name], preset[name], dt, release, release);
  }
  const frame: VoiceGlowFrame = {
    time,
    energy: follow(previous.energy, input, noiseFloor, release),
    idleLevel: followVoiceGlow(previous.idleLevel, idleVoiceGlowLevel(time), dt, 0.12, 0.32),
    bands: [band(0), band(1), band(2)],
    phase: 0,
    tuning,
  };
  const round = LOBE_SPAN * tuning.lobeSpacing;
  return reducedMotion ? frame : { ...frame, phase: (previous.phase + tuning.flow * levelOf(frame) * dt) % round };
}

/** What the light is drawn from. */
export function resolveVoiceGlowGeometry(frame: VoiceGlowFrame, reducedMotion: boolean) {
  const { tuning } = frame;
  const level = levelOf(frame);
  const shape = reducedMotion ? tuning.idle : level;
  const moving = (value: number) => (reducedMotion ? 0 : value);
  return {
    energy: reducedMotion ? tuning.idle : frame.energy,
    glow: (0.15 + 0.85 * level) * tuning.strength,
    height: 0.5 + tuning.reach * shape,
    width: 0.85 + tuning.spread * shape,
    lift: tuning.bend * shape,
    bend: shape,
    warp: moving(tuning.distortion * 120 * (0.15 + 0.85 * level)),
    phase: moving(frame.phase),
    time: moving(frame.time),
    bands: reducedMotion ? ([0.3, 0.3, 0.3] as const) : frame.bands,
    lobeSpacing: tuning.lobeSpacing,
    verticalOffset: tuning.verticalOffset,
    softness: tuning.softness,
    haloSpread: tuning.haloSpread,
    haloStrength: tuning.haloStrength,
    lineThickness: tuning.lineThickness,
    hueShift: tuning.hueShift,
  };
}
export type VoiceGlowGeometry = ReturnType<typeof resolveVoiceGlowGeometry>;
