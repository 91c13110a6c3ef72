import { vi } from "vitest";

/** From now on the page can read its storage, but nothing more finds room. The result makes room again. */
export function fillStorage(): () => void {
  const real = localStorage;
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => real.getItem(key),
    removeItem: (key: string) => real.removeItem(key),
    setItem: () => {
      throw new DOMException("full", "QuotaExceededError");
    },
  });
  return () => void vi.stubGlobal("localStorage", real);
}
