import { useEffect, useRef } from "react";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
import { runWhileSeen } from "../figure/run-while-seen.ts";

/** How far each bar moves. */
const WEIGHTS = [0.45, 0.8, 1, 0.7, 0.4];
const FRAME_MS = 33;

/** The bar at this place, from its top to its bottom. */
function barPath(at: number, weight: number, level: number): string {
  const half = (2 + 12 * weight * level) / 2;
  return `M${2 + at * 5} ${9 - half}V${9 + half}`;
}

type WaveformProps = { isActive: boolean; loudness: () => number };

/** What the microphone hears. */
export function GuideVoiceWaveform({ isActive, loudness }: WaveformProps) {
  const drawing = useRef<SVGSVGElement>(null);
  useEffect(() => {
    const shown = drawing.current;
    if (!shown) return undefined;
    const draw = () => {
      const heard = isActive ? (prefersReducedMotion() ? 0.5 : loudness()) : 0;
      const level = Number.isFinite(heard) ? Math.min(1, Math.max(0, heard)) : 0;
      for (const [at, weight] of WEIGHTS.entries()) shown.children[at]?.setAttribute("d", barPath(at, weight, level));
    };
    draw();
    if (!isActive) return undefined;
    const loop = runWhileSeen(shown, {
      move: () => {
        draw();
        return FRAME_MS;
      },
      redraw: draw,
    });
    return loop.end;
  }, [isActive, loudness]);
  return (
    <svg ref={drawing} aria-hidden width="22" height="18" className="shrink-0 stroke-current" strokeWidth="2">
      {WEIGHTS.map((weight, at) => (
        <path key={weight} strokeLinecap="round" d={barPath(at, weight, 0)} />
      ))}
    </svg>
  );
}
