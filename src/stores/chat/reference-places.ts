import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";

/** How much of the composer's text stands before a file that is shown within it. The same file in a later message is new. */
export const referencePlaces = new WeakMap<MessageAttachment, number>();

/** An attachment as it is kept for another page. Addresses of pictures hold tokens, and are gone with this one. */
export function toKeep(attachment: MessageAttachment): MessageAttachment {
  const { url: _url, ...kept } = attachment;
  const textBefore = referencePlaces.get(attachment);
  return textBefore === undefined ? kept : { ...kept, textBefore };
}

export function fromKept({ textBefore, ...attachment }: MessageAttachment): MessageAttachment {
  if (typeof textBefore === "number") referencePlaces.set(attachment, textBefore);
  return attachment;
}
