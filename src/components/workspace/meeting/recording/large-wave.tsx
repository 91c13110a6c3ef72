import { useEffect, useRef } from "react";
import { meetingRecordingWaveBar } from "#src/services/meetings/waveform.ts";
import { liveSound } from "#src/stores/meetings/recorder/live-sound.ts";
import { prefersReducedMotion, subscribeReducedMotion } from "#src/utils/reduced-motion.ts";

const [BARS, BAR_PX, HEIGHT, WIDTH] = [78, 4, 100, 762];

/** The last ten seconds of the recording. It is drawn with each frame while it moves, and once while it rests. */
export function MeetingRecordingWave({ animated }: { animated: boolean }) {
  const drawing = useRef<SVGSVGElement>(null);
  useEffect(() => {
    const svg = drawing.current;
    if (!svg) return undefined;
    const bars = [...svg.children];
    const drawn = new Map<Element, string>();
    let width = svg.clientWidth;
    const draw = () => {
      const reduced = prefersReducedMotion();
      for (const [at, bar] of bars.entries()) {
        const { offsetPx, heightPx, hasSample } = meetingRecordingWaveBar(liveSound.waveform, at, reduced);
        const half = (heightPx - BAR_PX) / 2;
        const x = width - BAR_PX / 2 - offsetPx;
        const path = `M${x.toFixed(1)} ${(HEIGHT / 2 - half).toFixed(1)}v${(2 * half + 0.01).toFixed(2)}`;
        if (drawn.get(bar) === path + hasSample) continue;
        drawn.set(bar, path + hasSample);
        bar.setAttribute("d", path);
        bar.toggleAttribute("data-heard", hasSample);
      }
    };
    const size = new ResizeObserver(() => {
      width = svg.clientWidth;
      draw();
    });
    size.observe(svg);
    const off = subscribeReducedMotion(draw);
    let frame = 0;
    const go = () => {
      draw();
      if (animated) frame = requestAnimationFrame(go);
    };
    go();
    return () => {
      cancelAnimationFrame(frame);
      size.disconnect();
      off();
    };
  }, [animated]);
  return (
    <svg
      ref={drawing}
      aria-hidden
      className="w-full stroke-(--icon-rest) mask-[linear-gradient(90deg,transparent,#000_9.9%,#000_90.1%,transparent)] [&>[data-heard]]:stroke-(--text-primary)"
      style={{ height: HEIGHT, maxWidth: WIDTH, strokeWidth: BAR_PX, strokeLinecap: "round" }}
    >
      {Array.from({ length: BARS }, (_, at) => (
        <path key={at} />
      ))}
    </svg>
  );
}
