import { useEffect, useState } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";

const PATIENCE_MS = 500;

/**
 * Whether the rail shows what it knows. Each agent's conversations come as a list of their own. Shown one after the
 * other, they would push away the row that somebody is about to click; so they appear together, unless one keeps the
 * others waiting.
 */
export function useListsTogether(agents: readonly { id: string }[], isEmpty: boolean): boolean {
  const isComplete = useChatStore(({ sessionsFetchedAtByAgent: at }) => agents.every(({ id }) => at[id] !== undefined));
  const [wasShown, setShown] = useState(false);
  const isShown = !isEmpty && (wasShown || isComplete);
  if (isShown !== wasShown) setShown(isShown);
  useEffect(() => {
    if (isEmpty || isShown) return;
    const timer = setTimeout(() => setShown(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [isEmpty, isShown]);
  return isShown;
}
