import { useState } from "react";

/** The earlier value as long as the new one is the same, so that what depends on it needn't be drawn anew. */
export function useKept<T>(value: T, isSame: (earlier: T, now: T) => boolean): T {
  const [kept, keep] = useState(value);
  if (isSame(kept, value)) return kept;
  keep(value);
  return value;
}
