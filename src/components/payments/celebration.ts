import confetti from "canvas-confetti";
import { Scope } from "#shared/scope.ts";
import { prefersReducedMotion, subscribeReducedMotion } from "#src/utils/reduced-motion.ts";

const COLORS = ["--text-brand", "--ios-yellow", "--text-info", "--text-success"];
const BEFORE_MS = 150;
const LASTS_MS = 2200;

/** The theme's colours as the emitter reads them. */
function hexColors(dialog: Element): string[] {
  const pen = new OffscreenCanvas(1, 1).getContext("2d");
  if (!pen) return [];
  const style = getComputedStyle(dialog);
  return COLORS.map((name) => {
    pen.fillStyle = style.getPropertyValue(name).trim();
    pen.fillRect(0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0] = pen.getImageData(0, 0, 1, 1).data;
    return `#${[red, green, blue].map((part) => part.toString(16).padStart(2, "0")).join("")}`;
  });
}

/** Confetti from both sides of the dialog around the anchor, once. The result stops it. */
export function playCheckoutCelebration(anchor: Element): () => void {
  const dialog = anchor.closest('[role="dialog"]');
  const canvas = document.createElement("canvas");
  if (!dialog || prefersReducedMotion() || !canvas.getContext("2d")) return () => {};
  canvas.ariaHidden = "true";
  canvas.className = "pointer-events-none absolute inset-0 z-1 size-full motion-reduce:hidden";
  dialog.append(canvas);
  const life = new Scope();
  const fire = confetti.create(canvas, { resize: false, disableForReducedMotion: true });
  life.add(() => canvas.remove());
  life.add(() => fire.reset());
  life.add(subscribeReducedMotion(() => life.end()));
  const colors = hexColors(dialog);
  const start = setTimeout(() => {
    const { width, height } = dialog.getBoundingClientRect();
    canvas.width = Math.max(1, Math.round(width));
    canvas.height = Math.max(1, Math.round(height));
    const common = {
      particleCount: 70,
      spread: 52,
      startVelocity: Math.min(34, Math.max(21, height * 0.056)),
      gravity: 0.85,
      decay: 0.94,
      ticks: 120,
      scalar: 0.95,
      colors,
      shapes: ["square", "circle"] as confetti.Shape[],
    };
    void fire({ ...common, angle: 60, origin: { x: 0, y: 0.68 } });
    void fire({ ...common, angle: 120, origin: { x: 1, y: 0.68 } });
  }, BEFORE_MS);
  const stop = setTimeout(() => life.end(), BEFORE_MS + LASTS_MS);
  life.add(() => {
    clearTimeout(start);
    clearTimeout(stop);
  });
  return () => life.end();
}
