import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";
import type { ModelTier } from "./model-tiers.ts";
import { createTierMotion, type TierFrame } from "./tier-motion.ts";

type ModelTierSliderProps = {
  options: readonly ModelTier[];
  value: string | null;
  onChange: (id: string) => void;
  /** Whether the picker is open. */
  active: boolean;
};

/** From each end of the track to its first step. */
const INSET = 10;
const STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 };

/** The step under the pointer; none beside the track. */
function tierAt(track: HTMLElement, { clientX, clientY }: PointerEvent): number | undefined {
  const { left, width, top, bottom } = track.getBoundingClientRect();
  const isBeside = clientX < left || clientX > left + width || clientY < top - 24 || clientY > bottom + 24;
  return isBeside ? undefined : Math.round(((clientX - left - INSET) / (width - 2 * INSET)) * 2);
}

/** How much thought goes into an answer, in three steps. */
export function ModelTierSlider({ options, value, onChange, active }: ModelTierSliderProps) {
  const { t } = useTranslation("chat");
  const track = useRef<HTMLDivElement>(null);
  const motion = useRef<ReturnType<typeof createTierMotion>>(null);
  const [gesture, setGesture] = useState<{ pointer: number; tier: number }>();
  const chosen = options.findIndex(({ id }) => id === value);
  const tier = gesture?.tier ?? Math.max(chosen, 0);
  const [first] = useState(tier);

  useEffect(() => {
    const draw = (frame: TierFrame) => {
      track.current?.style.setProperty("--tier", String(frame.tier / 2));
      track.current?.style.setProperty("--shine", String(frame.gradient));
    };
    const made = createTierMotion(first, draw);
    motion.current = made;
    made.redraw();
    return made.dispose;
  }, [first]);
  useEffect(() => motion.current?.setTarget(tier, prefersReducedMotion()), [tier]);

  const choose = (next: number) => {
    const option = options[next];
    if (option && option.id !== value) onChange(option.id);
  };
  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    const at = tierAt(event.currentTarget, event);
    if (!active || !event.isPrimary || event.button !== 0 || gesture || at === undefined) return;
    event.preventDefault();
    event.currentTarget.focus({ preventScroll: true });
    event.currentTarget.setPointerCapture(event.pointerId);
    setGesture({ pointer: event.pointerId, tier: at });
  };
  const onPointerMove = (event: PointerEvent<HTMLDivElement>) => {
    const at = tierAt(event.currentTarget, event);
    if (gesture?.pointer === event.pointerId && at !== undefined && at !== gesture.tier)
      setGesture({ ...gesture, tier: at });
  };
  const onPointerUp = (event: PointerEvent<HTMLDivElement>) => {
    if (gesture?.pointer !== event.pointerId) return;
    setGesture(undefined);
    const at = tierAt(event.currentTarget, event);
    if (at !== undefined) choose(at);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const ends: Readonly<Record<string, number>> = { Home: 0, End: 2 };
    const next = ends[event.key] ?? tier + (STEPS[event.key] ?? Number.NaN);
    if (Number.isNaN(next)) return;
    event.preventDefault();
    choose(Math.min(Math.max(next, 0), 2));
  };

  return (
    <div className="px-2 pt-1 pb-2">
      <div className="flex justify-between pb-2 text-footnote" aria-hidden>
        {options.map(({ id, label }, at) => (
          <span key={id} className={at === tier ? "font-medium text-primary" : "text-tertiary"}>
            {label}
          </span>
        ))}
      </div>
      <div
        ref={track}
        role="slider"
        tabIndex={0}
        aria-label={t("modelPicker.accessibilityLabel")}
        aria-valuemin={0}
        aria-valuemax={2}
        aria-valuenow={tier}
        aria-valuetext={options[tier]?.label}
        className={cn(
          "relative h-5 cursor-pointer touch-none rounded-full bg-fill-active",
          gesture && "[&>[data-thumb]]:scale-95",
        )}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onPointerUp={onPointerUp}
        onPointerCancel={() => setGesture(undefined)}
        onKeyDown={onKeyDown}
      >
        <span className="absolute inset-y-0 left-0 w-[calc(20px+(100%-20px)*var(--tier))] overflow-hidden rounded-full bg-brand">
          <span className="absolute inset-0 bg-linear-to-r from-brand to-accent opacity-(--shine)" />
        </span>
        <TierTicks covered={tier} />
        <span
          data-thumb=""
          className="absolute top-0.5 left-[calc(2px+(100%-20px)*var(--tier))] size-4 rounded-full bg-white shadow-control transition-transform"
        />
      </div>
    </div>
  );
}

/** `covered`: up to which step the fill reaches. */
export const TierTicks = ({ covered }: { covered: number }) =>
  [`${INSET}px`, "50%", `calc(100% - ${INSET}px)`].map((left, at) => (
    <span
      key={left}
      data-tier-tick={at}
      className={cn(
        "absolute top-1/2 size-1 -translate-1/2 rounded-[1px]",
        at <= covered ? "bg-on-brand/50" : "bg-rest",
      )}
      style={{ left }}
    />
  ));
