import { Listeners } from "#shared/listeners.ts";

const listeners = new Listeners<[reason: string]>();

/** Carries the end of a session, found deep inside some request, to whoever can ask the user to sign in again. */
export const session = {
  /** The listener gets a short reason for diagnostics. One end may be reported several times, also after a sign-out. */
  onExpired: (listener: (reason: string) => void): (() => void) => listeners.add(listener),
  reportExpired: (reason: string): void => listeners.tell(reason),
};
