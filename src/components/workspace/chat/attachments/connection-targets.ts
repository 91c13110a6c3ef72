import { filledText, list } from "#shared/readers.ts";
import type { ChatAttachment } from "#src/utils/chat/timeline/records.ts";
import { readAttachmentPayload } from "./payload.ts";

const names = list(filledText(200), 24);

/** The services or messengers that the agent asks to be connected with. Newer devices name several at once. */
export function connectionTargets({ kind, payload }: Pick<ChatAttachment, "kind" | "payload">): string[] {
  const one =
    kind === "channel.connect"
      ? readAttachmentPayload(kind, payload).channel_kind
      : readAttachmentPayload("connector.connect", payload).provider;
  return [...new Set(names([one, ...(names(payload["providers"]) ?? [])]))];
}
