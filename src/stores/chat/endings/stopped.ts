import { Listeners } from "#shared/listeners.ts";

/** Somebody has stopped a turn, here or at another client. Whatever it has begun elsewhere ends with it. */
export const turnStopped = new Listeners<[sessionId: string, turnId: string]>();

/** A turn is over, whoever has started it, or may be over unheard. What agents make and change isn't as it was read before. */
export const turnEnded = new Listeners();
