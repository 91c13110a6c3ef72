import { useSyncExternalStore } from "react";

/**
 * A module that the first screen does without. It is loaded from the first use on; from then on all uses have it at
 * once, so that nothing flickers in its place.
 */
export function laterModule<Module extends object>(load: () => Promise<Module>): () => Module | undefined {
  let loaded: { module?: Module; error?: unknown } = {};
  let loading: Promise<void> | undefined;
  const uses = new Set<() => void>();
  const settle = (next: typeof loaded) => {
    loaded = next;
    for (const drawAgain of uses) drawAgain();
  };
  const subscribe = (drawAgain: () => void) => {
    uses.add(drawAgain);
    loading ??= load().then(
      (module) => settle({ module }),
      (error: unknown) => settle({ error }),
    );
    return () => uses.delete(drawAgain);
  };
  return function useLaterModule() {
    const { module, error } = useSyncExternalStore(subscribe, () => loaded);
    if (error) throw error;
    return module;
  };
}
