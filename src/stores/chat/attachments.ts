import { t } from "#src/i18n/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isSvg } from "#src/utils/media/image-names.ts";
import { tellUser } from "#src/utils/notices.ts";
import { CHAT_ENTRY_REGISTRY, type ChatEntryId, type ChatEntrySpec } from "#src/utils/chat/chat-entry-registry.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";

/** As many items of the library as one message can refer to. */
export const CONTEXT_CHAT_ATTACHMENT_LIMIT = 8;

/** How many more attachments fit beside those that are there. */
export const chatAttachmentRoom = (count: number, limit = CONTEXT_CHAT_ATTACHMENT_LIMIT): number =>
  Math.max(limit - count, 0);

/** Whether what is added through this entry travels as references. Files of this computer name no entry. */
export const isChatAttachmentLimited = (entryId: ChatEntryId | undefined): boolean => {
  const { allowedContextKinds }: Partial<ChatEntrySpec> = entryId ? CHAT_ENTRY_REGISTRY[entryId] : {};
  return allowedContextKinds?.includes("context_library") ?? false;
};

export const notifyChatAttachmentLimit = (added: number): void =>
  tellUser("warning", added > 0 ? t("chat:attachmentLimit", { count: added }) : t("chat:attachmentsFull"));

/** Whether the composer still sends the file to the device. */
export const isAttachmentUploading = ({ uploadStatus }: MessageAttachment): boolean => uploadStatus === "uploading";

/** Whether the device has all of it. */
export const isAttachmentComplete = ({ uploadStatus }: MessageAttachment): boolean =>
  uploadStatus === undefined || uploadStatus === "uploaded";

const THUMBNAIL = 250;

export const isShownAttachment = (type: string): boolean => type === "image" || type === "video";

/** Where the composer gets the picture of a file that is on the device. Empty for files without one. */
export function attachmentUrl(
  client: Pick<LocalServerClient, "getViewUrl" | "getThumbnailUrl">,
  { type, path, name, mimeType = "" }: { type: string; path: string; name: string; mimeType?: string },
): string {
  if (type === "image" && isSvg(mimeType, name)) return client.getViewUrl(path);
  return isShownAttachment(type) ? client.getThumbnailUrl(path, THUMBNAIL) : "";
}
