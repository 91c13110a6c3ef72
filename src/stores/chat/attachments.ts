import { t } from "#src/i18n/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { CHAT_ENTRY_REGISTRY, type ChatEntryId, type ChatEntrySpec } from "./chat-entry-registry.ts";
import type { MessageAttachment } from "./timeline/records.ts";

/** As many files as one message can refer to. */
export const CONTEXT_CHAT_ATTACHMENT_LIMIT = 8;

/** How many more attachments fit beside those that are there. */
export const chatAttachmentRoom = (count: number): number => Math.max(CONTEXT_CHAT_ATTACHMENT_LIMIT - count, 0);

/** Whether the files of this composer travel as references, whose number is limited. */
export const isChatAttachmentLimited = (entryId: ChatEntryId = "main"): boolean => {
  const { allowedContextKinds }: ChatEntrySpec = CHAT_ENTRY_REGISTRY[entryId];
  return allowedContextKinds.includes("context_library");
};

export const notifyChatAttachmentLimit = (added: number): void =>
  tellUser("warning", t("chat:attachmentLimit", { count: added }));

/** Whether the composer still sends the file to the device. */
export const isAttachmentUploading = ({ uploadStatus }: MessageAttachment): boolean => uploadStatus === "uploading";
