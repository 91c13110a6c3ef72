import { Listeners } from "#src/utils/listeners.ts";

/** Somebody has stopped a turn, here or at another client. Whatever it has begun elsewhere ends with it. */
export const turnStopped = new Listeners<[sessionId: string, turnId: string]>();
