import { useEffect, useEffectEvent } from "react";

const HIDES = ["inert", "hidden", "aria-hidden", "class", "style"];

/** Whether the user can see the element: neither the window is away, nor anything around the element hidden. */
export function isExposed(element: Element): boolean {
  if (!element.isConnected || document.visibilityState === "hidden") return false;
  for (let around: Element | null = element; around; around = around.parentElement) {
    const { display, visibility, opacity } = getComputedStyle(around);
    const isMarked = around.matches("[hidden], [inert], [aria-hidden=true]");
    if (isMarked || display === "none" || visibility === "hidden" || opacity === "0") return false;
  }
  return true;
}

/** Tells once when the user really sees the element. Another element is told of anew. */
export function useExposure(element: Element | null, report: () => void): void {
  const onSeen = useEffectEvent(report);
  useEffect(() => {
    if (!element) return undefined;
    let isTold = false;
    const look = () => {
      if (isTold || !isExposed(element)) return;
      isTold = true;
      onSeen();
    };
    const changes = new MutationObserver(look);
    for (let around: Element | null = element; around; around = around.parentElement)
      changes.observe(around, { attributes: true, attributeFilter: HIDES });
    document.addEventListener("visibilitychange", look);
    look();
    return () => {
      changes.disconnect();
      document.removeEventListener("visibilitychange", look);
    };
  }, [element]);
}
