import { createContext, useCallback, useContext, useState, useSyncExternalStore } from "react";
import type { StoreApi } from "zustand";

/** Whether somebody looks at the office. It stays in the page while one is elsewhere. */
export const OfficeShownContext = createContext(true);

/** What a store holds, followed only while somebody looks. Until then it stays as it was seen last. */
export function useWhileShown<State, Part>(store: StoreApi<State>, select: (state: State) => Part): Part {
  const isShown = useContext(OfficeShownContext);
  const [seen] = useState(() => ({ last: select(store.getState()) }));
  const subscribe = useCallback(
    (hear: () => void) => (isShown ? store.subscribe(hear) : () => undefined),
    [store, isShown],
  );
  return useSyncExternalStore(subscribe, () => {
    if (isShown) seen.last = select(store.getState());
    return seen.last;
  });
}
