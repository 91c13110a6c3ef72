import { FileType } from "#shared/device-files.ts";
import type { LocalServerClient, UploadedFile } from "#src/services/local-server/index.ts";
import { attachmentUrl, isShownAttachment } from "#src/stores/chat/attachments.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

export type UploadSource = "clipboard";

/** A file of this computer in the composer. */
export type LocalAttachment = MessageAttachment & {
  clientId: string;
  /** Kept until it has arrived, so that it can be tried again. */
  file?: File | undefined;
  uploadSource?: UploadSource;
  uploadStatus: "uploading" | "uploaded" | "failed";
  uploadError?: string | undefined;
  /** The page that sent it has ended before; this one goes on by itself. */
  isInterrupted?: boolean | undefined;
  /** From 0 to 1. */
  uploadProgress?: number | undefined;
  /** Nobody else knows the file on the device, so it goes with the attachment. */
  ownedByComposer: true;
};

const MEDIA = { image: FileType.Image, video: FileType.Video, audio: FileType.Audio } as const;
const isMedia = (word: string | undefined): word is keyof typeof MEDIA => word !== undefined && word in MEDIA;

export function getAttachmentTypeFromFile({ type, name }: File): string {
  const [family] = type.split("/");
  if (isMedia(family)) return family;
  const known = inferFileType(name);
  return Object.entries(MEDIA).find(([, kind]) => kind === known)?.[0] ?? "file";
}

/** What an attachment is while its file is on the way. */
export function uploadingFields(file: File) {
  const type = getAttachmentTypeFromFile(file);
  return {
    type,
    url: isShownAttachment(type) ? URL.createObjectURL(file) : "",
    size: file.size,
    ...(file.type && { mimeType: file.type }),
    uploadStatus: "uploading",
    uploadError: undefined,
    uploadProgress: undefined,
  } as const;
}

export function createUploadingAttachment(file: File, source?: UploadSource): LocalAttachment {
  const clientId = crypto.randomUUID();
  const fields = uploadingFields(file);
  const isPasted = source === "clipboard" && fields.type === "image";
  return {
    ...fields,
    clientId,
    name: file.name,
    file: isPasted ? createClipboardUploadFile(file, clientId) : file,
    ownedByComposer: true,
    ...(isPasted && { uploadSource: source }),
  };
}

/** Every pasted picture is called "image.png". */
function createClipboardUploadFile(file: File, clientId: string): File {
  const dot = file.name.lastIndexOf(".");
  const end = dot < 0 ? "" : file.name.slice(dot);
  return new File([file], `pasted-${clientId}${end}`, { type: file.type, lastModified: file.lastModified });
}

/** What changes when the file has arrived. */
export function getUploadedAttachment(
  client: Pick<LocalServerClient, "getViewUrl" | "getThumbnailUrl">,
  file: File,
  { path, filename, size }: UploadedFile,
  displayName?: string,
) {
  const type = getAttachmentTypeFromFile(file);
  return {
    type,
    url: attachmentUrl(client, { type, path, name: file.name, mimeType: file.type }),
    name: displayName ?? filename,
    path,
    size,
    ...(file.type && { mimeType: file.type }),
    uploadStatus: "uploaded",
    uploadError: undefined,
    uploadProgress: undefined,
    file: undefined,
  } as const;
}

export const isLocalAttachment = (attachment: MessageAttachment): attachment is LocalAttachment =>
  attachment["ownedByComposer"] === true && attachment.clientId !== undefined;
