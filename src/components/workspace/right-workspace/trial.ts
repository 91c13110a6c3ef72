import { registerRendererExitCleanup } from "#src/services/page/page-exit.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { again } from "#src/services/page/again.ts";

const KEY = STORAGE_KEYS.rightWorkspaceTrial;
const BEATS = 10;

/**
 * What agents have written can keep a page busy for ever. While a document is new in view the page notes that down, until
 * it has gone on for some seconds. The result ends it.
 */
export function beginTrial(): () => void {
  storage.keep(KEY, "1");
  let beats = 0;
  const rest = again(1000, () => ++beats >= BEATS && end());
  const end = () => {
    rest();
    off();
    storage.delete(KEY);
  };
  const off = registerRendererExitCleanup(end);
  return end;
}

let hasDied: boolean | undefined;

/** Whether the page before this one ended over a document. It doesn't open by itself then. */
export function diedOverDocument(): boolean {
  hasDied ??= storage.getString(KEY) !== null;
  return hasDied;
}
