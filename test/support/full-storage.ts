/**
 * From now on the page can read its storage, but nothing more finds room, or only what keeps all texts together shorter than
 * `most`. The result makes room again.
 */
export function fillStorage(most = 0): () => void {
  const real = localStorage;
  const before = Object.getOwnPropertyDescriptor(globalThis, "localStorage")!;
  const full = {
    getItem: (key: string) => real.getItem(key),
    removeItem: (key: string) => real.removeItem(key),
    setItem: (key: string, value: string) => {
      const others = Object.keys(real).filter((other) => other !== key);
      const length = others.reduce((sum, other) => sum + (real.getItem(other) ?? "").length, value.length);
      if (length >= most) throw new DOMException("full", "QuotaExceededError");
      real.setItem(key, value);
    },
  };
  Object.defineProperty(globalThis, "localStorage", { configurable: true, value: full });
  return () => void Object.defineProperty(globalThis, "localStorage", before);
}
