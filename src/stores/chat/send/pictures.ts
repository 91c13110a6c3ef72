import { makeMediaUploader, type MediaReference, prepareMessageMedia } from "#src/utils/media/prepare-message-media.ts";
import { tellUser } from "#src/utils/notices.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";

const MAX_FAILED = 8;

/**
 * The one way from attachments to the pictures of a message, for every kind of send. `failed` are positions in the
 * attachments.
 */
export async function prepareSendMedia(
  attachments: MessageAttachment[] = [],
): Promise<{ media: MediaReference[]; failed: number[] }> {
  const positionsOf = (isFailed: (attachment: MessageAttachment) => boolean) =>
    attachments.flatMap((attachment, at) => (isFailed(attachment) ? [at] : [])).slice(0, MAX_FAILED);

  const client = attachments.length > 0 ? getCurrentLocalServerClient() : undefined;
  if (!client) return { media: [], failed: positionsOf(({ type }) => type === "image") };
  // The addresses of pictures hold the device's token. Without one they fail by themselves.
  await client.ensureAuth().catch(() => {});
  const { media, errors } = await prepareMessageMedia(attachments, { uploader: makeMediaUploader(client) });
  if (errors.length > 0) console.warn("[chat] media prep errors:", errors);
  // The message goes out all the same, and its sender would think that the agent has seen everything.
  for (const message of new Set(errors.filter(({ isForUser }) => isForUser).map(({ message }) => message)))
    tellUser("warning", message);
  const failed = new Set(errors.map(({ attachment }) => attachment));
  return { media, failed: positionsOf((attachment) => failed.has(attachment)) };
}
