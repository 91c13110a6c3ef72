import { Listeners } from "#shared/listeners.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

/** Told when a message stands in a composer again, as if it had never been sent. */
export const messagesTakenBack = new Listeners<[composer: string, message: Message]>();

/** Told when what was written in one composer goes on in another one. */
export const textsMoved = new Listeners<[from: string, to: string]>();
