import { createContext, useCallback, useContext, useState, useSyncExternalStore } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useTurnStateStore } from "#src/stores/chat/turn-state.ts";

/** Whether somebody looks at the office. It stays in the page while one is elsewhere. */
export const OfficeShownContext = createContext(true);

interface Store<State> {
  getState(): State;
  subscribe(hear: () => void): () => void;
}
export const chatStore: Store<ReturnType<typeof useChatStore.getState>> = useChatStore;
export const turnStore: Store<ReturnType<typeof useTurnStateStore.getState>> = useTurnStateStore;

class LastSeen<Part> {
  #part: Part;
  constructor(part: Part) {
    this.#part = part;
  }
  read(next: (() => Part) | undefined): Part {
    if (next) this.#part = next();
    return this.#part;
  }
}

/** What a store holds, followed only while somebody looks. Until then it stays as it was seen last. */
export function useWhileShown<State, Part>(store: Store<State>, select: (state: State) => Part): Part {
  const isShown = useContext(OfficeShownContext);
  const [seen] = useState(() => new LastSeen(select(store.getState())));
  const subscribe = useCallback(
    (hear: () => void) => (isShown ? store.subscribe(hear) : () => undefined),
    [store, isShown],
  );
  return useSyncExternalStore(subscribe, () => seen.read(isShown ? () => select(store.getState()) : undefined));
}
