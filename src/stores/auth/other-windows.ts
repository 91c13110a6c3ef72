import { windowChannel } from "#src/utils/window-channel.ts";

const channel = windowChannel<{ event: "signed-in" | "signed-out"; at: number }>("morvane:auth");
/** A page that slept hears what others told meanwhile, and before it sees what they have stored since. */
const LATE_MS = 1000;

export const otherWindows = {
  tell: (event: "signed-in" | "signed-out"): void => channel.tell({ event, at: Date.now() }),
  hear: (listener: (event: "signed-in" | "signed-out", isLate: boolean) => void): (() => void) =>
    channel.hear(({ event, at }) => listener(event, Date.now() - at > LATE_MS)),
};
