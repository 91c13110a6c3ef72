import { useEffect, useRef } from "react";
import { createAnimationClock } from "../../../motion/animation-clock.ts";
import { createLight } from "./light.ts";
import { advanceVoiceGlow, CHAT_INPUT_GLOW, resolveVoiceGlowGeometry, restingVoiceGlow } from "./motion.ts";
import { createVoiceGlowPaletteReader } from "./palette.ts";

/** A line of light along the composer's lower edge that follows the voice. */
export function VoiceGlow({ level }: { level: () => number }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const surface = canvas.current;
    const light = surface && createLight(surface);
    const readPalette = surface && createVoiceGlowPaletteReader(surface);
    if (!light || !readPalette) return;
    let frame = restingVoiceGlow(CHAT_INPUT_GLOW);
    let palette = readPalette();
    const clock = createAnimationClock(({ delta, reduced }) => {
      // A new start, or another theme.
      if (delta === 0) palette = readPalette();
      frame = advanceVoiceGlow(frame, reduced ? 0 : level(), delta, reduced, CHAT_INPUT_GLOW);
      if (palette) light.draw(resolveVoiceGlowGeometry(frame, reduced), palette);
    });
    return () => {
      clock.destroy();
      light.end();
    };
  }, [level]);
  return (
    <canvas
      ref={canvas}
      aria-hidden
      className="pointer-events-none absolute inset-x-2 -bottom-8 h-16 w-[calc(100%-16px)]"
    />
  );
}
