import type { Scope } from "#shared/scope.ts";

type Events = WindowEventMap & DocumentEventMap;

/** A listener that ends with its scope. */
export function listen<Name extends keyof Events>(
  scope: Scope,
  target: EventTarget,
  event: Name,
  hear: (event: Events[Name]) => void,
  options?: AddEventListenerOptions,
): void {
  const listener = hear as (event: Event) => void;
  target.addEventListener(event, listener, options);
  scope.add(() => target.removeEventListener(event, listener, options));
}
