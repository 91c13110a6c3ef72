import { pause } from "#src/utils/pause.ts";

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
  const draft = `${composer}:${text}`;
  const [sending, sent] = [`morvane-sending:${draft}`, `morvane-sent:${draft}`];
  const { promise: ended, resolve: end } = Promise.withResolvers<boolean>();
  if (!locks || claimed.has(draft)) return end;
  claimed.add(draft);
  const { promise: isMine, resolve: answer } = Promise.withResolvers<boolean>();
  let told: Promise<unknown> | undefined;
  const work = async () => {
    const { held = [] } = await locks.query();
    const isFree = !held.some(({ name }) => name === sent);
    answer(isFree);
    if (!isFree || !(await ended)) return;
    // Who gets this window's first lock next has to find the second one, however slow it is.
    await new Promise<void>((isHeld) => {
      told = locks.request(sent, async () => {
        isHeld();
        await pause(HEARD_MS);
        await locks.request(sending, () => {});
      });
    });
  };
  locks
    .request(sending, work)
    .then(() => told)
    // Twice is better than never.
    .catch(() => answer(true))
    .finally(() => claimed.delete(draft));
  return (await isMine) ? end : undefined;
}
