import { create } from "zustand";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { usePortableMemoryStore } from "./store.ts";

export type AppLook = { displayName?: string | undefined; iconDataUrl?: string | undefined };

/** How programs look, by the names that the journal has for them. */
export const useAppLooks = create<Readonly<Record<string, AppLook>>>(() => ({}));
subscribeSessionEpochBoundary(() => useAppLooks.setState({}, true));

const MOST_AT_ONCE = 32;
const session = crypto.randomUUID();
const wanted = new Set<string>();
let isAsking = false;

/** Asks for a program's look once; what is wanted meanwhile is asked for together. */
export function wantAppLook(name: string): void {
  if (!name || name in useAppLooks.getState()) return;
  wanted.add(name);
  if (!isAsking) void ask();
}

async function ask(): Promise<void> {
  isAsking = true;
  // All that comes into sight together.
  await pause(50);
  while (wanted.size) {
    const names = [...wanted].slice(0, MOST_AT_ONCE);
    for (const name of names) wanted.delete(name);
    const owner = usePortableMemoryStore.getState().snapshot?.accountId ?? "";
    const found = await desktop()
      ?.portableMemory?.getAppPresentations?.(owner, session, names)
      .catch(() => undefined);
    // What couldn't be told now is asked for again when it's next seen.
    if (!found) continue;
    const looks = new Map(found.map(({ name, ...look }) => [name, look]));
    useAppLooks.setState(Object.fromEntries(names.map((name) => [name, looks.get(name) ?? {}])));
  }
  isAsking = false;
}
