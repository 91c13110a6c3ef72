import type { MessageAttachment } from "./timeline/records.ts";

/** How much of the composer's text stands before a file that is shown within it. The same file in a later message is new. */
export const referencePlaces = new WeakMap<MessageAttachment, number>();
