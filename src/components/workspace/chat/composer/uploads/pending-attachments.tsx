import { useEffect, useRef, useState } from "react";
import { ImagePreviewModal } from "#src/components/workspace/chat-content/media/later-image-preview.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import { isAttachmentComplete } from "#src/stores/chat/attachments.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { isInlineFile } from "../inline-editor/use-inline-files.ts";
import { PendingAttachmentItem } from "./pending-attachment-item.tsx";

type PendingAttachmentsProps = {
  attachments: readonly MessageAttachment[];
  onRemove: (index: number) => void;
  onRetry?: (attachment: MessageAttachment) => void;
};

/** The whole picture from the device, and what is shown of it already. */
const previewOf = ({ path }: MessageAttachment, url: string) => {
  const whole = path && getCurrentLocalServerClient()?.getViewUrl(path);
  return whole ? { src: whole, fallback: url } : url;
};

/** The files that go with the next message and don't stand in its text. */
export function PendingAttachments({ attachments, onRemove, onRetry }: PendingAttachmentsProps) {
  const { t } = useTranslation("chat");
  const [preview, setPreview] = useState<ReturnType<typeof previewOf>>();
  const list = useRef<HTMLUListElement>(null);
  const { length } = attachments;
  const known = useRef(length);
  useEffect(() => {
    // Below many others, whoever adds a file wouldn't see that it is there.
    if (length > known.current) list.current?.scrollTo({ top: list.current.scrollHeight });
    known.current = length;
  }, [length]);
  const listed = attachments.filter((attachment) => !isInlineFile(attachment));
  // A failure is told by a notice.
  const isReady = listed.length > 0 && listed.every(isAttachmentComplete);
  const said = (
    <p role="status" className="sr-only">
      {isReady && t("pending.ready", { count: listed.length })}
    </p>
  );
  if (!listed.length) return said;
  return (
    <>
      {said}
      <ul
        ref={list}
        aria-label={t("pending.title")}
        className="mb-2 flex max-h-34 flex-wrap gap-2 overflow-y-auto px-2 pt-1.5 pb-0.5 [&>li]:max-w-full"
      >
        {attachments.map(
          (attachment, index) =>
            !isInlineFile(attachment) && (
              <li key={attachment.clientId ?? `${attachment.name} ${index}`}>
                <PendingAttachmentItem
                  attachment={attachment}
                  onRemove={() => onRemove(index)}
                  onRetry={onRetry && attachment["file"] ? () => onRetry(attachment) : undefined}
                  onPreview={(url) => setPreview(previewOf(attachment, url))}
                />
              </li>
            ),
        )}
      </ul>
      {preview && <ImagePreviewModal open images={[preview]} onClose={() => setPreview(undefined)} />}
    </>
  );
}
