import { useEffect, useState } from "react";

/** The picture holds three hundred megabytes, which others may need by then. */
const KEPT_MS = 10 * 60_000;

/** False once nobody has been able to see the office for a while. */
export function useIsSceneKept(isActive: boolean): boolean {
  const [isKept, setKept] = useState(true);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const follow = () => {
      clearTimeout(timer);
      if (isActive && !document.hidden) setKept(true);
      else timer = setTimeout(() => setKept(false), KEPT_MS);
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
