import type { MediaReference } from "#src/utils/media/prepare-message-media.ts";
import type { MessageAttachment } from "../timeline/records.ts";

export type SendMedia = { media: MediaReference[]; failed: number[] };

const MAX_FAILED = 8;

export type SendMediaPorts<Uploader> = {
  /** Addresses of files on the connected device; undefined without a connection. */
  uploader: () => Uploader | undefined;
  prepareMessageMedia: (
    attachments: MessageAttachment[],
    options: { mode: "dataurl"; uploader: Uploader },
  ) => Promise<{ media: MediaReference[]; errors: { attachment: MessageAttachment; message: string }[] }>;
};

/**
 * The one way from attachments to the pictures of a message, for every kind of send. Pictures always travel whole,
 * whatever the model can do: the cloud decides per model how it sees them.
 */
export function createPrepareSendMedia<Uploader>(ports: SendMediaPorts<Uploader>) {
  return async function prepareSendMedia(attachments: MessageAttachment[] = []): Promise<SendMedia> {
    const positionsOf = (isFailed: (attachment: MessageAttachment) => boolean) =>
      attachments.flatMap((attachment, at) => (isFailed(attachment) ? [at] : [])).slice(0, MAX_FAILED);

    const uploader = attachments.length > 0 ? ports.uploader() : undefined;
    if (!uploader) return { media: [], failed: positionsOf(({ type }) => type === "image") };
    const { media, errors } = await ports.prepareMessageMedia(attachments, { mode: "dataurl", uploader });
    if (errors.length > 0) console.warn("[chat] media prep errors:", errors);
    const failed = new Set(errors.map(({ attachment }) => attachment));
    return { media, failed: positionsOf((attachment) => failed.has(attachment)) };
  };
}
