import { constant, count, either, filledText, flag, nullable, record, type ReadBy } from "../readers.ts";
import { blockingRequest, group, mainWindow, request } from "./kinds.ts";

const signedIn = record({ state: constant("active"), ownerId: filledText(768), sessionEpoch: count });
const signedOut = record({ state: constant("signed-out"), sessionEpoch: count });

/** Whose session it is. The epoch grows with every sign-in, sign-out and change of account. */
export type ActiveSession = ReadBy<typeof signedIn>;
export type AccountSession = ActiveSession | ReadBy<typeof signedOut>;

export const accountSessionCalls = group("accountSession", {
  /**
   * The page waits, so that nothing of its next account reaches the host before. Answers the highest epoch that the host
   * knows; a lower one than that isn't taken.
   */
  is: blockingRequest({ accepts: either(signedIn, signedOut), answers: count, refused: 0, from: mainWindow }),
  /** That account is about to leave this computer. Settles when a later start would know, too. */
  leave: request({ accepts: filledText(768), from: mainWindow }),
  /** Whose leaving was cut off. The page waits, and shows nothing of that account. */
  cutOff: blockingRequest({ answers: nullable(filledText(768)), refused: null, from: mainWindow }),
  /**
   * The account has left this computer, and nothing of it may stay readable in the application's files. False says that
   * something may still come back, so that the next start has to look.
   */
  forget: request({ accepts: flag, from: mainWindow }),
});
