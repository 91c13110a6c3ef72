/** From now on the page can read its storage, but nothing more finds room. The result makes room again. */
export function fillStorage(): () => void {
  const real = localStorage;
  const before = Object.getOwnPropertyDescriptor(globalThis, "localStorage")!;
  const full = {
    getItem: (key: string) => real.getItem(key),
    removeItem: (key: string) => real.removeItem(key),
    setItem: () => {
      throw new DOMException("full", "QuotaExceededError");
    },
  };
  Object.defineProperty(globalThis, "localStorage", { configurable: true, value: full });
  return () => void Object.defineProperty(globalThis, "localStorage", before);
}
