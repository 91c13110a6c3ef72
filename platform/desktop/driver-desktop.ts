import type { Clipboard, Input, OtherWindows, WindowPictures, WindowTexts } from "./desktop.ts";

/** Thrown in the middle of an action: the user's hand came between. */
export class UserActed extends Error {
  override readonly name = "UserActed";
}

/** Other programs, for somebody who steers them and stops at the user's first touch. */
export type DriverDesktop = {
  readonly windows: OtherWindows;
  readonly pictures: WindowPictures;
  readonly input: Input;
  texts(): Promise<(WindowTexts & { end: () => void }) | undefined>;
  clipboard(): Promise<Clipboard>;
  readonly hand: {
    /** Is asked between two steps, and ends the work by an error. */
    check: () => void;
    /** When the first and the last was heard of what was sent and looks like the user's; zeros where nothing does. */
    times: () => [from: number, to: number];
    /** Whether the user's hand came between those, where only their times would take it for the driver's. */
    isTouched?: () => boolean;
  };
  /** Tells when each touch was, and settles once it listens. */
  watch(touched: (time: number) => void): Promise<void>;
  /** Settles when all that was touched or sent before has been heard. */
  settle(): Promise<void>;
  onLost(listener: () => void): void;
  end(): void;
};

/** Undefined where the system doesn't let programs be steered. */
export async function driverDesktop(): Promise<DriverDesktop | undefined> {
  if (process.platform === "linux") return (await import("../linux/driver-desktop.ts")).linuxDriverDesktop();
  if (process.platform === "win32") return (await import("../windows/driver-desktop.ts")).windowsDriverDesktop();
  return undefined;
}
