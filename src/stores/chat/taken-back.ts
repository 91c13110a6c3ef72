import { Listeners } from "#src/utils/listeners.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

/** Told when a message stands in its conversation's composer again, as if it had never been sent. */
export const messagesTakenBack = new Listeners<[convId: string, message: Message]>();
