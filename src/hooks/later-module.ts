import { type ComponentType, createElement, type ReactNode, useSyncExternalStore } from "react";
import { Listeners } from "#shared/listeners.ts";

const never = () => () => {};

/**
 * A module that the first screen does without. It is loaded from the first use on; from then on all uses have it at
 * once, so that nothing flickers in its place. `load` fetches it ahead.
 *
 * A failed load isn't tried again, unless it was one ahead. The uses fail with it, unless `goWithout` hears of it: then
 * they never get it.
 */
export function laterModule<Module extends object>(start: () => Promise<Module>, goWithout?: (error: unknown) => void) {
  let loaded: { module?: Module; error?: unknown } = {};
  let loading: Promise<Module> | undefined;
  const uses = new Listeners();
  const settle = (next: typeof loaded) => {
    loaded = next;
    uses.tell();
  };
  const load = (): Promise<Module> => {
    if (loading) return loading;
    loading = start();
    loading.then(
      (module) => settle({ module }),
      (error: unknown) => {
        if (uses.size === 0) loading = undefined;
        else if (goWithout) goWithout(error);
        else settle({ error });
      },
    );
    return loading;
  };
  const subscribe = (drawAgain: () => void) => {
    const off = uses.add(drawAgain);
    load().catch(() => {});
    return off;
  };
  function useLaterModule(isWanted = true): Module | undefined {
    const { module, error } = useSyncExternalStore(isWanted ? subscribe : never, () => loaded);
    if (error) throw error;
    return isWanted ? module : undefined;
  }
  return Object.assign(useLaterModule, { load });
}

/**
 * A component of such a module. Until it is there, `meanwhile` stands in its place; with React's `lazy` that would take
 * 300 ms at least.
 */
export function laterComponent<Props extends object>(
  start: () => Promise<ComponentType<Props>>,
  meanwhile: ReactNode = null,
) {
  const useComponent = laterModule(async () => ({ Component: await start() }));
  function LaterComponent(props: Props) {
    const Component = useComponent()?.Component;
    return Component ? createElement(Component, props) : meanwhile;
  }
  return Object.assign(LaterComponent, { load: useComponent.load });
}
