import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import { BoundedMap } from "#shared/bounded-map.ts";

type Told = { at: number; next?: AgentContextImportSnapshot; timer?: NodeJS.Timeout };

/** Tells changes of imports, of each at most once in `throttleMs`. The last one always comes. */
export function createChangedEmitter(
  send: (snapshot: AgentContextImportSnapshot) => void,
  throttleMs = 250,
): (snapshot: AgentContextImportSnapshot) => void {
  const known = new BoundedMap<string, Told>(256);
  return (snapshot) => {
    const told = known.get(snapshot.importId) ?? { at: -Infinity };
    known.set(snapshot.importId, told);
    told.next = snapshot;
    if (told.timer) return;
    const tell = () => {
      const { next } = told;
      delete told.timer;
      delete told.next;
      told.at = performance.now();
      if (next) send(next);
    };
    const wait = told.at + throttleMs - performance.now();
    if (wait <= 0) tell();
    else told.timer = setTimeout(tell, wait);
  };
}
