import { type RefObject, useEffect, useState, useSyncExternalStore } from "react";

const followPage = (notify: () => void) => {
  document.addEventListener("visibilitychange", notify);
  return () => document.removeEventListener("visibilitychange", notify);
};
const isPageVisible = () => document.visibilityState !== "hidden";

/** Whether somebody can see the element. Nothing is watched while it isn't `wanted`. */
export function useInSight(element: RefObject<Element | null>, wanted: boolean): boolean {
  const pageVisible = useSyncExternalStore(followPage, isPageVisible);
  const [inView, setInView] = useState(typeof IntersectionObserver === "undefined");
  useEffect(() => {
    if (!wanted || !element.current || typeof IntersectionObserver === "undefined") return undefined;
    const observer = new IntersectionObserver((changes) => setInView(changes.at(-1)?.isIntersecting === true));
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element, wanted]);
  return wanted && pageVisible && inView;
}
