import type { Message } from "./records.ts";

/**
 * The message repeats an earlier one word for word. The device needs it whole; to read it once is enough. Its id says so,
 * since the device keeps that, and every window gets it.
 */
export const ASKED_AGAIN = "again-";

export const isAskedAgain = ({ clientMsgId, userStatus }: Message): boolean =>
  userStatus !== "failed" && clientMsgId?.startsWith(ASKED_AGAIN) === true;
