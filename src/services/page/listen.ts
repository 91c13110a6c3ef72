import type { Scope } from "#shared/scope.ts";

/** A listener that ends with its scope. */
export function listen(
  scope: Scope,
  target: EventTarget,
  event: string,
  hear: (event: Event) => void,
  options?: AddEventListenerOptions,
): void {
  target.addEventListener(event, hear, options);
  scope.add(() => target.removeEventListener(event, hear, options));
}
