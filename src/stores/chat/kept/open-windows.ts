import type { Scope } from "#shared/scope.ts";

/** Names this page among those that share its storage. */
export const WINDOW = `morvane-window:${crypto.randomUUID()}`;

const locks = () => globalThis.navigator?.locks as LockManager | undefined;

/** Whether the browser says which pages are open. */
export const tellsWhatIsOpen = (): boolean => locks() !== undefined;

/** Lets others see that this page is open, until the scope ends. */
export function standOpen(scope: Scope): void {
  const ended = new Promise<void>((resolve) => scope.add(resolve));
  locks()
    ?.request(WINDOW, () => ended)
    .catch(() => {});
}

/** The pages that are open now, or undefined where a browser doesn't tell. */
export async function openWindows(): Promise<Set<string | undefined> | undefined> {
  const held = (await locks()?.query())?.held;
  return held && new Set(held.map(({ name }) => name));
}

/** Does it as soon as the page isn't open any more; of several pages that want to, one after the other. */
export async function whenClosed(name: string, act: () => Promise<void>): Promise<void> {
  await (locks()?.request(name, act) ?? act());
}

/**
 * Begins to care for what a page leaves behind as soon as it isn't open any more. Only one page does at any time, until
 * it has closed itself: a second one might not have heard yet of what the first has done.
 */
export function inherit(name: string, begin: () => void): void {
  const forEver = () => {
    begin();
    return new Promise<never>(() => {});
  };
  whenClosed(name, async () => {})
    .then(() => locks()?.request(`heir of ${name}`, forEver))
    // This page is about to close itself.
    .catch(() => {});
}
