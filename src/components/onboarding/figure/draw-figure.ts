import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
import {
  angleBetween,
  createGuideParticleField,
  projectGuideParticle,
  restingLight,
  type GuideFigureState,
  type GuideParticle,
} from "./particles.ts";
import { runWhileSeen } from "./run-while-seen.ts";

export type Figure = {
  /** `loudness` says how loud the voice is that it follows, from 0 to 1. */
  show: (state: GuideFigureState, lit: boolean, loudness?: () => number) => void;
  end: () => void;
};

/** Between two pictures: while something happens, and for the slow breath of a figure at rest. */
const LIVELY_MS = 16;
const CALM_MS = 100;
const ARRIVAL_MS = 1400;
const TURN_PER_MS = 0.000025;
const SWEEP_PER_MS = 0.0017;

/** How far the figure has come since it appeared. */
type Motion = {
  time: number;
  /** The angle at which the light stands. */
  light: number;
  /** 0 at rest, 1 while the figure thinks. */
  effort: number;
  /** How loud the voice is, without its jumps. */
  level: number;
};

let field: GuideParticle[] | undefined;

/** Draws the figure until it is ended; null where nothing can be drawn. */
export function startFigure(canvas: HTMLCanvasElement): Figure | null {
  const pen = canvas.getContext("2d");
  if (!pen) {
    canvas.dataset["renderUnavailable"] = "true";
    return null;
  }
  let [state, lit]: [GuideFigureState, boolean] = ["idle", true];
  let voice: (() => number) | undefined;
  let motion: Motion = { time: 0, light: restingLight(0), effort: 0, level: 0 };
  const redraw = () => paint(pen, motion, state, lit);
  const loop = runWhileSeen(canvas, {
    move(passed) {
      const follows = voice !== undefined && (state === "speaking" || state === "listening");
      motion = advance(motion, passed, state === "thinking", follows ? voice!() : 0);
      redraw();
      return isCalm(motion) && !follows ? CALM_MS : LIVELY_MS;
    },
    redraw,
  });
  return {
    show(nextState, nextLit, loudness) {
      [state, lit, voice] = [nextState, nextLit, loudness];
      if (!loop.running()) redraw();
    },
    end: loop.end,
  };
}

function advance({ time, light, effort, level }: Motion, passed: number, thinking: boolean, loud: number): Motion {
  const now = time + passed;
  const sweep = passed * SWEEP_PER_MS;
  return {
    time: now,
    effort: effort + ((thinking ? 1 : 0) - effort) * Math.min(1, passed / 400),
    level: level + (loud - level) * Math.min(1, passed / 60),
    light: thinking ? light + sweep : towardsRest(light, restingLight(now), sweep),
  };
}

/** Once the work is done the light goes on round until it is back at its place, where it sways. */
function towardsRest(light: number, rest: number, sweep: number): number {
  if (angleBetween(light, rest) < 0.1) return rest;
  const lap = 2 * Math.PI;
  const ahead = (((rest - light) % lap) + lap) % lap;
  return light + Math.min(ahead, sweep);
}

const isCalm = ({ time, light, effort }: Motion) => time > ARRIVAL_MS && effort < 0.01 && light === restingLight(time);

function paint(pen: CanvasRenderingContext2D, motion: Motion, state: GuideFigureState, lit: boolean): void {
  const { time, light, effort, level } = motion;
  const reduced = prefersReducedMotion();
  const arrival = reduced ? 1 : 1 - (1 - Math.min(1, time / ARRIVAL_MS)) ** 3;
  // There is nothing to see yet, and the page around it comes sooner.
  if (!arrival) return;
  const { canvas } = pen;
  const size = canvas.clientWidth;
  const sharpness = Math.min(2, devicePixelRatio);
  const pixels = Math.round(size * sharpness);
  if (!pixels) return;
  if (canvas.width !== pixels) canvas.width = canvas.height = pixels;
  const style = getComputedStyle(canvas);
  const [tile, lamp] = [style.color, style.getPropertyValue("--light")];

  const orbit = reduced ? 0 : time * TURN_PER_MS;
  const frame = {
    state,
    reduced,
    time,
    orbit,
    level,
    radiusScale: 1.06 - 0.06 * arrival - 0.04 * effort,
    innerEdgeScale: 0.8 + 0.2 * arrival + 0.03 * effort,
  };
  pen.setTransform(sharpness, 0, 0, sharpness, 0, 0);
  pen.clearRect(0, 0, size, size);
  for (const particle of (field ??= createGuideParticleField())) {
    const { x, y, size: side, opacity } = projectGuideParticle(particle, frame, size);
    const warmth = lit ? warmthOf(particle, angleBetween(particle.angle + orbit, light)) : 0;
    if (warmth < 1) {
      pen.fillStyle = tile;
      pen.globalAlpha = opacity * (1 - warmth) * arrival;
      pen.fillRect(x, y, side, side);
    }
    if (warmth > 0) {
      pen.fillStyle = lamp;
      pen.globalAlpha = Math.min(1, opacity * 1.4 + 0.12) * warmth * arrival;
      pen.fillRect(x, y, side, side);
    }
  }
}

/** The light reaches some squares earlier than others, so its edge is made of single sparks. */
function warmthOf({ phase }: GuideParticle, distance: number): number {
  const reach = Math.exp(-(distance ** 2) * 1.15);
  const patience = (phase / (2 * Math.PI)) * 1.05;
  return Math.min(1, Math.max(0, (reach - patience) * 5));
}
