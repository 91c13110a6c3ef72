import type { VornTokenBundle } from "#shared/cloud-protocol.ts";
import { clearAllAuthState, persistVornAuthBundle } from "#src/services/account/index.ts";

/** What a browser has stored of a page whose user is signed in: the pages' own code writes it, into a page of its own. */
export function signedInStorage(url: string, bundle: VornTokenBundle) {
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
    const entries = [...stored].map(([name, value]) => ({ name, value }));
    clearAllAuthState();
    return { cookies: [], origins: [{ origin: new URL(url).origin, localStorage: entries }] };
  } finally {
    for (const [name, was] of before)
      if (was) Object.defineProperty(globalThis, name, was);
      else Reflect.deleteProperty(globalThis, name);
  }
}
