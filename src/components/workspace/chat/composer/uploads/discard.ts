import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { MessageAttachment } from "#src/stores/chat/timeline/records.ts";

/** Removes from the device what the composer had put there and no message will carry. Nobody waits for it. */
export function discardComposerAttachments(
  client: Pick<LocalServerClient, "deleteFile"> | undefined,
  attachments: readonly MessageAttachment[],
): void {
  const paths = attachments.flatMap(({ path, ownedByComposer, uploadStatus }) =>
    ownedByComposer === true && uploadStatus === "uploaded" && path ? [path] : [],
  );
  if (!client || paths.length === 0) return;
  client
    .deleteFile(paths, { behavior: "trash" })
    .catch((error: unknown) => console.warn("[chat-upload] discard composer attachments failed", error));
}
