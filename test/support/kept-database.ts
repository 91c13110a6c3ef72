import { onTestFinished, vi } from "vitest";

type Entry = { id: string };

/** As much of the browser's database as keeping something for the user needs. Answers what it holds. */
export function databaseForTest(entries: readonly Entry[] = []): ReadonlyMap<string, Entry> {
  const held = new Map(entries.map((entry) => [entry.id, entry]));
  const store = {
    getAll: () => ({ result: [...held.values()] }),
    count: () => ({ result: held.size }),
    put: (entry: Entry) => ({ result: held.set(entry.id, entry) && entry.id }),
    delete: (id: string) => ({ result: void held.delete(id) }),
  };
  const settling = (type: string, more: object) => {
    const work = Object.assign(new EventTarget(), more);
    queueMicrotask(() => work.dispatchEvent(new Event(type)));
    return work;
  };
  const transaction = () => settling("complete", { objectStore: () => store });
  const result = Object.assign(new EventTarget(), { transaction });
  vi.stubGlobal("indexedDB", { open: () => settling("success", { result }) });
  onTestFinished(() => {
    vi.unstubAllGlobals();
    // Whoever has it open would go on with it in the next test.
    result.dispatchEvent(new Event("close"));
  });
  return held;
}
