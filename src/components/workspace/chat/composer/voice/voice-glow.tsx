import { useEffect, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { createAnimationClock } from "../../motion/animation-clock.ts";

/** Seconds in which the light follows a louder, and a softer voice. */
const [ATTACK, RELEASE] = [0.06, 0.28];
const AT_REST = 0.25;

const light = "absolute inset-0 bg-linear-to-r from-transparent via-info to-transparent";

/** A line of light along the composer's lower edge that follows the voice. */
export function VoiceGlow({ level }: { level: () => number }) {
  const line = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    let energy = 0;
    const clock = createAnimationClock(({ delta, reduced }) => {
      const heard = reduced ? 0 : level();
      energy += (heard - energy) * (1 - Math.exp(-delta / 1000 / (heard > energy ? ATTACK : RELEASE)));
      const shown = AT_REST + (1 - AT_REST) * energy;
      if (!line.current) return;
      line.current.style.opacity = String(0.4 + 0.6 * shown);
      line.current.style.transform = `scale(${0.5 + 0.5 * shown}, ${0.6 + shown})`;
    });
    return clock.destroy;
  }, [level]);
  return (
    <span aria-hidden className="pointer-events-none absolute inset-x-8 bottom-0 h-0.5">
      <span ref={line} className="relative block h-full">
        <span className={cn(light, "blur-[6px]")} />
        <span className={light} />
      </span>
    </span>
  );
}
