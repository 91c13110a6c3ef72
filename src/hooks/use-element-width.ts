import { useEffect, useState } from "react";

/** The width of an element, for what a container query can't decide. Undefined until it is measured. */
export function useElementWidth(element: Element | null | undefined): number | undefined {
  const [width, setWidth] = useState<number>();
  useEffect(() => {
    if (!element) return;
    const resized = new ResizeObserver(() => setWidth(element.clientWidth));
    resized.observe(element);
    return () => resized.disconnect();
  }, [element]);
  return width;
}
