import { t } from "#src/i18n/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { CHAT_ENTRY_REGISTRY, type ChatEntryId, type ChatEntrySpec } from "./chat-entry-registry.ts";
import type { MessageAttachment } from "./timeline/records.ts";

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
  tellUser("warning", t("chat:attachmentLimit", { count: added }));

/** Whether the composer still sends the file to the device. */
export const isAttachmentUploading = ({ uploadStatus }: MessageAttachment): boolean => uploadStatus === "uploading";
