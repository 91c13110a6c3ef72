import { useEffect, useRef } from "react";
import { cn } from "../../ui/class-names.ts";
import { startFigure, type Figure } from "./draw-figure.ts";
import type { GuideFigureState } from "./particles.ts";

type ParticleFigureProps = {
  state?: GuideFigureState;
  /** Somebody is home. */
  lit?: boolean;
  /** How loud the voice is that it follows, from 0 to 1. The same function as long as that is the same voice. */
  loudness?: () => number;
  /** Sets size and colour; the figure is square. */
  className?: string;
};

/** The ring of small squares. It moves only while someone can see it and wants motion. */
export function ParticleFigure({ state = "idle", lit = true, loudness, className }: ParticleFigureProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const figure = useRef<Figure>(null);
  useEffect(() => {
    const drawn = canvas.current && startFigure(canvas.current);
    figure.current = drawn;
    return () => drawn?.end();
  }, []);
  useEffect(() => figure.current?.show(state, lit, loudness), [state, lit, loudness]);
  return (
    <canvas
      ref={canvas}
      aria-hidden
      className={cn(
        "block aspect-square data-render-unavailable:rounded-full data-render-unavailable:border-8 data-render-unavailable:border-dotted data-render-unavailable:opacity-30",
        className,
      )}
    />
  );
}
