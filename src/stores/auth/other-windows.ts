import { sessionKey } from "#src/utils/session/index.ts";
import { windowChannel } from "#src/utils/window-channel.ts";

/** "signs-out": the user wants that in a window which can't do it by itself. */
type Event = "signed-in" | "signed-out" | "signs-out";
const channel = windowChannel<{ event: Event; at: number; session?: string }>("morvane:auth");
/**
 * A page that slept hears what others told meanwhile, and before it sees what they have stored since. Only the wish to sign
 * out holds as long as its session does.
 */
const LATE_MS = 1000;

export const otherWindows = {
  tell: (event: Event): void => channel.tell({ event, at: Date.now(), session: sessionKey() }),
  hear: (listener: (event: Event, isLate: boolean) => void): (() => void) =>
    channel.hear(({ event, at, session }) =>
      listener(event, event === "signs-out" ? session !== sessionKey() : Date.now() - at > LATE_MS),
    ),
};
