import type { MessageAttachment } from "./timeline/records.ts";

/** Whether the composer still sends the file to the device. */
export const isAttachmentUploading = ({ status }: MessageAttachment): boolean => status === "uploading";
