import { useRef } from "react";
import { ChatShimmerText } from "../motion/shimmer.tsx";

const MIN_BAND_PX = 48;
const MAX_BAND_PX = 160;
const PX_PER_SECOND = 120;

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** What a step does. While it does it, a light passes over the words, at the same speed over short and long ones. */
export function ToolTitle({ text, running }: { text: string; running: boolean }) {
  const element = useRef<HTMLSpanElement>(null);
  const paceFor = (width: number) => {
    const band = clamp(width * 0.6, MIN_BAND_PX, MAX_BAND_PX);
    const seconds = clamp((width + band) / PX_PER_SECOND, 2, 3);
    element.current?.style.setProperty("--tool-shimmer-band", `${band}px`);
    element.current?.style.setProperty("--tool-shimmer-duration", `${seconds.toFixed(2)}s`);
  };
  return (
    <ChatShimmerText
      ref={element}
      data-tool-title
      active={running}
      onWidthChange={paceFor}
      className="shrink-0 max-w-[70%]"
    >
      {text}
    </ChatShimmerText>
  );
}
