import { useEffect, useState } from "react";

const startOfToday = () => new Date().setHours(0, 0, 0, 0);

/** Changes at midnight. */
export function useStartOfToday(): number {
  const [today, setToday] = useState(startOfToday);
  useEffect(() => {
    const midnight = new Date(today).setHours(24, 0, 0, 0);
    const timer = setTimeout(() => setToday(startOfToday()), Math.max(0, midnight - Date.now()) + 1000);
    return () => clearTimeout(timer);
  }, [today]);
  return today;
}
