import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Mark } from "#src/components/ui/mark.tsx";
import { Progress } from "#src/components/ui/progress.tsx";

interface AgentOfficeLoadingOverlayProps {
  copy: string;
  progressLabel: string;
  /** From 0 to 100. */
  progress: number;
  complete: boolean;
  reducedMotion: boolean;
}
/** Lies over the office until it can be seen, and never comes back. */
export function AgentOfficeLoadingOverlay({
  copy,
  progressLabel,
  progress,
  complete,
  reducedMotion,
}: AgentOfficeLoadingOverlayProps) {
  const [isGone, setGone] = useState(false);
  if (complete && reducedMotion && !isGone) setGone(true);
  if (isGone || (complete && reducedMotion)) return null;
  return (
    <div
      role="status"
      aria-live="polite"
      aria-label={progressLabel}
      data-office-titlebar-safe-zone="true"
      data-state={complete ? "exiting" : "visible"}
      className={cn(
        "absolute inset-0 z-10 grid place-items-center bg-surface/50 backdrop-blur-xl backdrop-saturate-75 transition-opacity duration-500 ease-out",
        complete && "pointer-events-none opacity-0",
      )}
      onTransitionEnd={({ target, currentTarget, propertyName }) => {
        if (complete && target === currentTarget && propertyName === "opacity") setGone(true);
      }}
    >
      <span className="flex items-center gap-3 text-title font-semibold">
        <Mark state="working" size={22.5} />
        {copy}
      </span>
      <Progress value={progress / 100} ariaLabel={progressLabel} className="absolute inset-x-4 bottom-4 w-auto" />
    </div>
  );
}
