import { CircleCheck } from "lucide-react";
import { Scope } from "#shared/scope.ts";
import { useEffect, useRef, useState } from "react";

/**
 * Whether a purchase is celebrated: only one that was still open when this view first showed it, and once. What was paid
 * earlier is only told.
 */
export function useCheckoutCelebration(id: string | undefined, isComplete: boolean, isPaid: boolean): boolean {
  const [seen, setSeen] = useState({ id, wasOpen: !isComplete, celebrates: false });
  if (seen.id !== id) setSeen({ id, wasOpen: !isComplete, celebrates: false });
  else if (isComplete && seen.wasOpen) setSeen({ id, wasOpen: false, celebrates: isPaid });
  return isComplete && seen.id === id && seen.celebrates;
}

export function CheckoutSuccessIcon({ celebrating }: { celebrating: boolean }) {
  const icon = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const anchor = icon.current;
    if (!celebrating || !anchor) return;
    const life = new Scope();
    const play = async () => {
      const { playCheckoutCelebration } = await import("./celebration.ts");
      if (!life.ended) life.add(playCheckoutCelebration(anchor));
    };
    void play();
    return () => life.end();
  }, [celebrating]);
  return (
    <span ref={icon} aria-hidden className="text-success">
      <CircleCheck className="size-10" strokeWidth={1.5} />
    </span>
  );
}
