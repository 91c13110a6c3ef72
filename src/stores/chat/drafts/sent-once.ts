import { BoundedMap } from "#shared/bounded-map.ts";
import { Rendezvous } from "#shared/rendezvous.ts";
import { windowChannel } from "#src/utils/window-channel.ts";
import { takeForThisWindow } from "#src/utils/window-locks.ts";
import { addedTo } from "./shared.ts";

/**
 * All windows show the same draft, and each hears a moment late that another one has sent it. So whoever sends takes the
 * draft's name first, which only one window can have, and tells the others what has left.
 */
const otherWindows = windowChannel<{ draft: string; text: string }>("morvane_sent_drafts");
const LONGEST_WAIT_MS = 1000;

const texts = new Rendezvous<string>();
/** By draft that was sent lately, here or elsewhere: what gives its name free. */
const taken = new BoundedMap<string, () => void>(16, (letGo, draft) => {
  letGo();
  texts.forget(draft);
});

export const hearWhatIsSent = (): (() => void) =>
  otherWindows.hear(({ draft, text }) => {
    if (!taken.has(draft)) taken.set(draft, () => {});
    texts.give(draft, text);
  });

async function take(draft: string): Promise<boolean> {
  if (taken.has(draft)) return false;
  const { promise, resolve } = Promise.withResolvers<void>();
  taken.set(draft, resolve);
  // Rather twice than never.
  return takeForThisWindow(`draft ${draft}`, promise).catch(() => true);
}

/** Undefined when the text is this window's to send, else what another window hasn't sent of it. */
export async function leftToSend(draft: string | undefined, text: string): Promise<string | undefined> {
  if (draft === undefined) return undefined;
  if (await take(draft)) {
    texts.give(draft, text);
    otherWindows.tell({ draft, text });
    return undefined;
  }
  const sent = await texts.take(draft, AbortSignal.timeout(LONGEST_WAIT_MS));
  return sent === undefined ? text : addedTo(sent, text);
}
