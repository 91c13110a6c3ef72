import { useEffect, useState } from "react";

/** Something heavy that the page loads with its first use and then keeps. A failed load isn't tried again. */
export function onDemand<T extends object>(start: () => Promise<T>) {
  let loaded: T | undefined;
  let loading: Promise<T> | undefined;
  const load = (): Promise<T> => (loading ??= start().then((value) => (loaded = value)));

  /** The thing itself, once it is there. */
  function useLoaded(isWanted: boolean): T | undefined {
    const [value, setValue] = useState(() => loaded);
    useEffect(() => {
      if (!isWanted || value) return;
      let stands = true;
      load().then(
        (arrived) => stands && setValue(() => arrived),
        (error: unknown) => console.warn("[markdown] a part can't be loaded, so its text stays plain", error),
      );
      return () => {
        stands = false;
      };
    }, [isWanted, value]);
    return value;
  }
  return { load, useLoaded };
}
