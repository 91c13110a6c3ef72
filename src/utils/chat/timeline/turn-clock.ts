import type { Message } from "./records.ts";

/*
 * Every time in a turn is the device's, live as well as stored, so that they can be compared. Only what runs
 * beside the clock of this computer is converted.
 */

export const deviceTime = (host: Pick<Message, "turnClockOffsetMs">, now: number): number =>
  now + (host.turnClockOffsetMs ?? 0);
