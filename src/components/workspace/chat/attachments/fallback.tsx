import type { ChatAttachment } from "#src/utils/chat/timeline/records.ts";

/** What the device says in place of a card that can't be drawn. */
export const AttachmentFallback = ({ attachment: { fallbackText } }: { attachment: ChatAttachment }) =>
  fallbackText?.trim() ? (
    <p
      data-attachment-fallback=""
      className="max-w-155 px-(--column-inset) text-small wrap-anywhere whitespace-pre-wrap text-secondary"
    >
      {fallbackText}
    </p>
  ) : null;
