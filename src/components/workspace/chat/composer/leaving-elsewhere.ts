import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { pause } from "#src/utils/pause.ts";
import { windowChannel } from "#src/utils/window-channel.ts";
import { type LeavingMessage, useLeaving, withoutLeaving } from "./leaving.ts";

/** By then all windows have heard that a message stands in its draft no more. */
const HEARD_MS = 500;

const otherWindows = windowChannel<string>("morvane_leaving");

/**
 * Windows share their drafts, and a message stands in its draft until it has arrived. So each tells the others what it
 * is sending, under a lock that also ends with the window. Runs once in every page.
 */
export function shareLeaving(): void {
  const locks = navigator.locks as LockManager | undefined;
  if (!locks) return;

  const tell = (message: LeavingMessage) => {
    const name = JSON.stringify([crypto.randomUUID(), message.composer, message.text]);
    const isLeaving = () => useLeaving.getState().messages.includes(message);
    void locks.request(name, async () => {
      otherWindows.tell(name);
      const { promise, resolve } = Promise.withResolvers<void>();
      const end = useLeaving.subscribe(() => isLeaving() || resolve());
      if (isLeaving()) await promise;
      end();
    });
  };
  const hear = (name: string) => {
    const [, composer = "", text = ""] = JSON.parse(name) as string[];
    const message = { composer, text };
    useLeaving.setState(({ elsewhere }) => ({ elsewhere: [...elsewhere, message] }));
    const forget = () => {
      end();
      useLeaving.setState(({ elsewhere }) => ({ elsewhere: elsewhere.filter((one) => one !== message) }));
    };
    // It has arrived: nothing that is written from now on may bring it back.
    const end = useDraftStore.subscribe(({ draftsByConv: { [composer]: draft = "" } }) => {
      if (withoutLeaving(draft, [text]) === draft) forget();
    });
    void locks.request(name, { mode: "shared" }, () => pause(HEARD_MS)).then(forget);
  };

  // Something may have been sent from the first screen.
  for (const message of useLeaving.getState().messages) tell(message);
  useLeaving.subscribe(({ messages }, before) => {
    for (const message of messages) if (!before.messages.includes(message)) tell(message);
  });
  otherWindows.hear(hear);
}
