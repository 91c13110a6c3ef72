import { Scope } from "#shared/scope.ts";
import {
  angleBetween,
  createGuideParticleField,
  projectGuideParticle,
  restingLight,
  type GuideFigureState,
  type GuideParticle,
} from "./particles.ts";

export type Figure = {
  show: (state: GuideFigureState, lit: boolean) => void;
  end: () => void;
};

/** Slow motion needs no more pictures. */
const FRAME_MS = 30;
const ARRIVAL_MS = 1400;
const TURN_PER_MS = 0.000025;
const SWEEP_PER_MS = 0.0017;

let field: GuideParticle[] | undefined;

/** Draws the figure until it is ended. Nothing runs while the canvas is out of sight or motion is unwanted. */
export function startFigure(canvas: HTMLCanvasElement): Figure | null {
  const pen = canvas.getContext("2d");
  if (!pen) {
    canvas.dataset["renderUnavailable"] = "true";
    return null;
  }
  const particles = (field ??= createGuideParticleField());
  const life = new Scope();
  const stillness = matchMedia("(prefers-reduced-motion: reduce)");

  let [state, lit]: [GuideFigureState, boolean] = ["idle", true];
  let seen = false;
  let running = 0;
  let last = 0;
  /** The figure's own clock, which stands while nobody looks. */
  let time = 0;
  let light = restingLight(0);
  /** 0 at rest, 1 while the figure thinks. */
  let effort = 0;

  const draw = () => {
    const size = canvas.clientWidth;
    const sharpness = Math.min(2, devicePixelRatio);
    const pixels = Math.round(size * sharpness);
    if (!pixels) return;
    if (canvas.width !== pixels) canvas.width = canvas.height = pixels;
    const style = getComputedStyle(canvas);
    const [tile, lamp] = [style.color, style.getPropertyValue("--light")];
    const reduced = stillness.matches;
    const arrival = reduced ? 1 : 1 - (1 - Math.min(1, time / ARRIVAL_MS)) ** 3;
    const frame = {
      state,
      reduced,
      time,
      orbit: time * TURN_PER_MS,
      level: 0,
      radiusScale: 1.06 - 0.06 * arrival - 0.04 * effort,
      innerEdgeScale: 0.8 + 0.2 * arrival + 0.03 * effort,
    };
    pen.setTransform(sharpness, 0, 0, sharpness, 0, 0);
    pen.clearRect(0, 0, size, size);
    for (const particle of particles) {
      const { x, y, size: side, opacity } = projectGuideParticle(particle, frame, size);
      const warmth = lit ? warmthOf(particle, angleBetween(particle.angle + (reduced ? 0 : frame.orbit), light)) : 0;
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
  };

  const step = (now: number) => {
    running = requestAnimationFrame(step);
    if (now - last < FRAME_MS) return;
    // After a pause the figure goes on where it stood.
    const passed = Math.min(now - last, 100);
    last = now;
    time += passed;
    const thinking = state === "thinking";
    effort += ((thinking ? 1 : 0) - effort) * Math.min(1, passed / 400);
    const rest = restingLight(time);
    const home = (((rest - light) % (2 * Math.PI)) + 2 * Math.PI) % (2 * Math.PI);
    // Once the work is done the light goes on round, until it is back at its place.
    light += thinking
      ? passed * SWEEP_PER_MS
      : home > Math.PI * 1.9
        ? home - 2 * Math.PI
        : Math.min(home, passed * SWEEP_PER_MS);
    draw();
  };

  const follow = () => {
    const moves = seen && !document.hidden && !stillness.matches;
    if (moves && !running) running = requestAnimationFrame(step);
    if (!moves) {
      cancelAnimationFrame(running);
      running = 0;
      if (seen) draw();
    }
  };
  life.add(() => cancelAnimationFrame(running));

  const view = new IntersectionObserver(([entry]) => {
    seen = entry?.isIntersecting ?? false;
    follow();
  });
  view.observe(canvas);
  life.add(() => view.disconnect());
  const size = new ResizeObserver(draw);
  size.observe(canvas);
  life.add(() => size.disconnect());
  const listen = (target: EventTarget, event: string) => {
    target.addEventListener(event, follow);
    life.add(() => target.removeEventListener(event, follow));
  };
  listen(document, "visibilitychange");
  listen(stillness, "change");

  return {
    show(nextState, nextLit) {
      [state, lit] = [nextState, nextLit];
      if (!running) draw();
    },
    end: () => life.end(),
  };
}

/** The light reaches some squares earlier than others, so its edge is made of single sparks. */
function warmthOf({ phase }: GuideParticle, distance: number): number {
  const reach = Math.exp(-(distance ** 2) * 1.15);
  const patience = (phase / (2 * Math.PI)) * 1.05;
  return Math.min(1, Math.max(0, (reach - patience) * 5));
}
