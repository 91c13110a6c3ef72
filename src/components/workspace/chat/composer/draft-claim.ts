import { pause } from "#src/utils/pause.ts";
import { watchDraft } from "./composer-text.ts";

/** By then the other windows don't show a text any more that has left this one. */
const HEARD_MS = 500;

/** What this window is sending. It may send the same words twice. */
const claimed = new Set<string>();

/**
 * All windows show the same draft, and Enter in two of them would send it twice. The later one waits, for the first may
 * fail or be closed. Answers undefined when that has sent it; else what to call when it has been sent, or hasn't.
 */
export async function claimDraft(composer: string, text: string): Promise<((isSent: boolean) => void) | undefined> {
  const locks = globalThis.navigator?.locks as LockManager | undefined;
  const name = `morvane-draft:${composer}:${text}`;
  const { promise: ended, resolve: end } = Promise.withResolvers<boolean>();
  if (!locks || claimed.has(name)) return end;
  claimed.add(name);
  const { promise: isMine, resolve: answer } = Promise.withResolvers<boolean>();
  const wasTaken = watchDraft(composer, text);
  locks
    .request(name, async () => {
      const isThere = !wasTaken();
      answer(isThere);
      if (isThere && (await ended)) await pause(HEARD_MS);
    })
    // Twice is better than never.
    .catch(() => answer(!wasTaken()))
    .finally(() => claimed.delete(name));
  return (await isMine) ? end : undefined;
}
