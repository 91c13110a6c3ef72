import { act, cleanup, configure } from "@testing-library/react";
import FetchBodyUtility from "happy-dom/lib/fetch/utilities/FetchBodyUtility.js";
import { afterAll, afterEach, beforeEach, expect } from "vitest";
import { REST } from "#src/components/ui/agreeing/rest.ts";
import { PATIENCE_MS } from "./patience.ts";

configure({ asyncUtilTimeout: PATIENCE_MS });

// The page of a test would write on into an answer that its reader has let go of, and end the whole run with that.
FetchBodyUtility.nodeToWebStream = (answer) => {
  let isWanted = true;
  const body = new ReadableStream({
    start(reader) {
      answer.on("data", (chunk) => isWanted && reader.enqueue(chunk));
      answer.on("end", () => isWanted && reader.close());
      answer.on("error", (error) => reader.error(error));
    },
    cancel: () => void (isWanted = false),
  });
  return body as ReturnType<typeof FetchBodyUtility.nodeToWebStream>;
};

// Nothing has a place there.
Object.defineProperty(document, "elementsFromPoint", { value: () => [], configurable: true });

// Nothing has a size there either, and a list that draws only what is in view would stay empty. It alone hears of one.
const LIST = '[style*="overflow-anchor: none"]';
window.ResizeObserver = class extends ResizeObserver {
  readonly #tell: ResizeObserverCallback;
  constructor(tell: ResizeObserverCallback) {
    super(tell);
    this.#tell = tell;
  }
  override observe(target: Element): void {
    const isRow = target.parentElement?.matches(LIST);
    if (!isRow && !target.querySelector(LIST)) return;
    // Only what is drawn has one.
    if (isRow) Object.defineProperty(target, "offsetParent", { value: target.parentElement, configurable: true });
    const contentRect = { width: 800, height: isRow ? 40 : 800 };
    const entry = { target, contentRect } as unknown as ResizeObserverEntry;
    queueMicrotask(() => target.isConnected && act(() => this.#tell([entry], this)));
  }
};

// What agrees to something waits until its question has been in view. A test of one component has seen it at once.
REST.comesMs = 0;

// All test files of a process share one page. Where a test has had it go, it is there again for the next one.
beforeEach(() => void window.dispatchEvent(new Event("pageshow")));
afterEach(cleanup);

// React only says so, and then never takes such parts away again.
const twins: unknown[] = [];
const { error } = console;
console.error = (...said: unknown[]) => {
  if (String(said[0]).includes("two children with the same key")) twins.push(said[1]);
  error(...said);
};
afterEach(() => expect(twins.splice(0), "keys that siblings share").toEqual([]));
afterAll(async () => {
  localStorage.clear();
  sessionStorage.clear();
  // The next file would go on living in the month to which this one's cloud had moved.
  const { clockAheadBy } = await import("#src/utils/qcap/signing-session.ts");
  clockAheadBy(Date.now() / 1000);
});
