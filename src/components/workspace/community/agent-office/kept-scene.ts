import { useEffect, useState } from "react";

/** The picture holds three hundred megabytes, which others may need by then. */
const KEPT_MS = 10 * 60_000;

/** False once nobody has been able to see the office for a while. */
export function useIsSceneKept(isActive: boolean): boolean {
  const [isKept, setKept] = useState(true);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const follow = () => {
      // Who hides the page and shows it again while they are elsewhere in it hasn't seen the office.
      if (!isActive || document.hidden) return void (timer ??= setTimeout(() => setKept(false), KEPT_MS));
      clearTimeout(timer);
      timer = undefined;
      setKept(true);
    };
    follow();
    document.addEventListener("visibilitychange", follow);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("visibilitychange", follow);
    };
  }, [isActive]);
  return isKept;
}
