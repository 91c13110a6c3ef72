import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";

/** The user may have found the file on the device since, and chosen it for another message. */
function isStillNeeded(path: string): boolean {
  const { pendingAttachments, composerAttachmentsByKey, messagesByConv } = useChatStore.getState();
  const sent = Object.values(messagesByConv).flatMap((messages) =>
    messages.flatMap(({ attachments = [] }) => attachments),
  );
  return [pendingAttachments, ...Object.values(composerAttachmentsByKey), sent]
    .flat()
    .some((file) => file.path === path);
}

/** Removes from the device what the composer had put there and no message will carry. Nobody waits for it. */
export function discardComposerAttachments(
  client: Pick<LocalServerClient, "deleteFile"> | undefined,
  attachments: readonly MessageAttachment[],
): void {
  const paths = attachments.flatMap(({ path, ownedByComposer, uploadStatus }) =>
    ownedByComposer === true && uploadStatus === "uploaded" && path && !isStillNeeded(path) ? [path] : [],
  );
  if (!client || paths.length === 0) return;
  client
    .deleteFile(paths, { behavior: "trash" })
    .catch((error: unknown) => console.warn("[chat-upload] discard composer attachments failed", error));
}
