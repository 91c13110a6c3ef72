import type { Page } from "playwright-core";
import type { VornTokenBundle } from "#shared/cloud-protocol.ts";
import { clearAllAuthState, persistVornAuthBundle } from "#src/services/account/index.ts";
import { composerOf } from "./sign-in.ts";

/** What a browser has stored of a page whose user is signed in: the pages' own code writes it, into a page of its own. */
function signedInStorage(bundle: VornTokenBundle): [name: string, value: string][] {
  const stored = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
    key: (at: number) => [...stored.keys()][at] ?? null,
    get length() {
      return stored.size;
    },
  };
  const page = { localStorage, window: { localStorage, dispatchEvent: () => true } };
  const before = Object.keys(page).map((name) => [name, Object.getOwnPropertyDescriptor(globalThis, name)] as const);
  for (const [name, value] of Object.entries(page))
    Object.defineProperty(globalThis, name, { value, configurable: true });
  try {
    persistVornAuthBundle(bundle, true);
    const entries = [...stored];
    clearAllAuthState();
    return entries;
  } finally {
    for (const [name, was] of before)
      if (was) Object.defineProperty(globalThis, name, was);
      else Reflect.deleteProperty(globalThis, name);
  }
}

/** Loads the application in a page of its own profile, whose user has signed in before. */
export async function openSignedIn(page: Page, bundle: VornTokenBundle): Promise<void> {
  // The first document stores it: a storage that is filled beforehand costs a page more.
  const store = await page.addInitScript((entries) => {
    for (const [name, value] of entries) localStorage.setItem(name, value);
  }, signedInStorage(bundle));
  await page.goto("/");
  await store.dispose();
  await composerOf(page).waitFor();
}
