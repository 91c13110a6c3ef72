/** The figure of the house: a ring of small squares that breathes, turns and answers to what goes on. */
export type GuideParticle = {
  /** Place in a grid on which the ring has a radius of about 1. */
  readonly gridX: number;
  readonly gridY: number;
  readonly angle: number;
  /** -1 at the inner edge, 1 at the outer one. */
  readonly band: number;
  readonly phase: number;
  readonly size: number;
  readonly brightness: number;
};

export type GuideFigureState = "idle" | "listening" | "thinking" | "speaking" | "neutral";

export type GuideParticleFrame = {
  state: GuideFigureState;
  /** The user wants no motion. */
  reduced: boolean;
  /** In milliseconds. */
  time: number;
  /** How far the whole figure has turned. */
  orbit: number;
  /** How loud the voice is, 0 to 1. */
  level: number;
  /** Draw the ring together, at its outer and its inner edge. */
  radiusScale: number;
  innerEdgeScale: number;
};

export type GuideSquare = { x: number; y: number; size: number; opacity: number };

const PARTICLE_SEED = 12;
const PARTICLE_STEP = 0.048;
const EXTENT = 1.36;
const REFERENCE_CANVAS_SIZE = 400;
const OPACITIES = [0.1, 0.16, 0.22, 0.3, 0.38, 0.48, 0.6, 0.75] as const;
const GUIDE_PARTICLE_SPEAKING_MOTION = { pulse: 1.4, wave: 1.5, size: 0.9 };
const ENERGY: Record<GuideFigureState, number> = {
  idle: 0.08,
  thinking: 0.34,
  speaking: 0.55,
  listening: 0.42,
  neutral: 0.42,
};

const clamp = (value: number) => Math.min(1, Math.max(0, value));

function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Always the same field, so that nothing jumps when the figure is drawn anew. */
export function createGuideParticleField(): GuideParticle[] {
  const random = seededRandom(PARTICLE_SEED);
  const particles: GuideParticle[] = [];
  for (let y = -EXTENT; y <= EXTENT; y += PARTICLE_STEP) {
    for (let x = -EXTENT; x <= EXTENT; x += PARTICLE_STEP) {
      const distance = Math.hypot(x, y);
      if (distance < 0.69 || distance > 1.34) continue;
      const band = (distance - 1.015) / 0.325;
      if (random() > 0.52 + 0.43 * (1 - Math.min(1, Math.abs(band)))) continue;
      random();
      random();
      particles.push({
        gridX: x,
        gridY: y,
        angle: Math.atan2(y, x),
        band,
        phase: random() * 2 * Math.PI,
        size: 0.55 + random() ** 1.65 * 3.05,
        brightness: 0.13 + random() ** 1.35 * 0.87,
      });
    }
  }
  return particles;
}

/** How lively the figure is, 0 to 1. */
export function resolveGuideParticleLevel(
  state: GuideFigureState,
  input: number,
  time: number,
  reduced = false,
): number {
  if (reduced) return 0.12;
  const level = Number.isFinite(input) ? clamp(input) : 0;
  if (state === "speaking" && level < 0.02) {
    // A voice whose loudness can't be measured.
    return clamp(0.24 + Math.abs(Math.sin(time * 0.0051)) * 0.42 + Math.sin(time * 0.011) * 0.1);
  }
  if (state === "thinking") return Math.max(level, 0.22);
  return state === "idle" ? Math.max(level, 0.08) : level;
}

const resolveGuideParticleBaseRadius = (canvasSize: number) => canvasSize * 0.355;

const resolveGuideParticleThinkingRadialScale = (band: number, radiusScale: number, innerEdgeScale: number) => {
  const outwards = (band + 1) / 2;
  return innerEdgeScale + (radiusScale - innerEdgeScale) * outwards;
};

/** Where one particle stands on a square canvas in this frame. */
export function projectGuideParticle(
  particle: GuideParticle,
  frame: GuideParticleFrame,
  canvasSize = 240,
): GuideSquare {
  const { state, reduced } = frame;
  const { band, phase } = particle;
  const time = reduced ? 0 : frame.time;
  const orbit = reduced ? 0 : frame.orbit;
  const energy = ENERGY[state] ?? ENERGY.neutral;
  const level = resolveGuideParticleLevel(state, frame.level, time, reduced);
  const scale = canvasSize / REFERENCE_CANVAS_SIZE;
  const speaking = state === "speaking" ? GUIDE_PARTICLE_SPEAKING_MOTION : undefined;

  const angle = particle.angle + orbit;
  const radius = resolveGuideParticleBaseRadius(canvasSize) + (reduced ? 0 : Math.sin(time * 0.00105) * 1.5 * scale);
  const pulse = speaking ? level * 10 * speaking.pulse : state === "listening" ? level * 7 : 0;
  const wave = Math.sin(5 * angle + time * 0.004 + phase) * level * (4 + 6 * Math.abs(band)) * (speaking?.wave ?? 1);
  const noise = reduced ? 0 : Math.sin(3.2 * angle - time * 0.0007 + phase) * (1.1 + energy * 2.5);
  const offset = (noise + wave + pulse * (0.16 + 0.3 * Math.abs(band))) * scale;

  const [cos, sin] = [Math.cos(orbit), Math.sin(orbit)];
  const gridX = particle.gridX * cos - particle.gridY * sin;
  const gridY = particle.gridX * sin + particle.gridY * cos;
  const drawnTogether = resolveGuideParticleThinkingRadialScale(band, frame.radiusScale, frame.innerEdgeScale);
  const x = canvasSize / 2 + (gridX * radius + Math.cos(angle) * offset) * drawnTogether;
  const y = canvasSize * 0.505 + (gridY * radius + Math.sin(angle) * offset) * drawnTogether;

  const thinking = state === "thinking";
  const distance = angleBetween(angle, thinking ? time * 0.0017 : restingLight(time));
  const glow = Math.exp(-(distance ** 2) * (thinking ? 2.4 : 1.2));
  const rim = 1 - Math.min(1, Math.abs(band));
  const gain = 0.75 + 0.42 * rim + level * (speaking?.size ?? 0.62) + glow * energy * 0.35;
  const size = Math.max(0.35, particle.size * scale * gain);
  const strength = Math.min(1, particle.brightness * 0.82 + rim * 0.18);
  const opacity = OPACITIES[Math.min(OPACITIES.length - 1, Math.floor(strength * OPACITIES.length))] ?? 0;
  return { x: x - size / 2, y: y - size / 2, size, opacity };
}

/** The light rests at the upper right and sways a little. */
export const restingLight = (time: number): number => -0.65 + Math.sin(time * 0.00025) * 0.25;

/** 0 to π. */
export function angleBetween(a: number, b: number): number {
  const distance = Math.abs(a - b) % (2 * Math.PI);
  return distance > Math.PI ? 2 * Math.PI - distance : distance;
}
