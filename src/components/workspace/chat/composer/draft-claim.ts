import { pause } from "#src/utils/pause.ts";

/** By then the other windows don't show a text any more that has left this one. */
const HEARD_MS = 500;

/** What this window is sending. It may send the same words twice. */
const claimed = new Set<string>();

/**
 * All windows show the same draft, and Enter in two of them would send it twice. Answers undefined when another window
 * is sending it; else what to call when it has been sent, or hasn't.
 */
export async function claimDraft(composer: string, text: string): Promise<((isSent: boolean) => void) | undefined> {
  const locks = globalThis.navigator?.locks as LockManager | undefined;
  const name = `morvane-draft:${composer}:${text}`;
  const { promise: ended, resolve: end } = Promise.withResolvers<boolean>();
  if (!locks || claimed.has(name)) return end;
  claimed.add(name);
  const { promise: isMine, resolve: answer } = Promise.withResolvers<boolean>();
  locks
    .request(name, { ifAvailable: true }, async (lock) => {
      answer(lock !== null);
      if (lock && (await ended)) await pause(HEARD_MS);
    })
    // Twice is better than never.
    .catch(() => answer(true))
    .finally(() => claimed.delete(name));
  return (await isMine) ? end : undefined;
}
