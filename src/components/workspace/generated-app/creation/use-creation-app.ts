import { isRecord } from "#shared/readers.ts";
import { useChatStore } from "#src/stores/chat/store.ts";

/** An app that a conversation says it has made. */
export type DeclaredApp = { name: string; display_name: string; current_version_id: string; revision: number };

/** The last one that the conversation tells of. Its cards have been read by the chat. */
export const useCreationApp = (sessionId: string): DeclaredApp | undefined =>
  useChatStore(({ messagesByConv }) => {
    let last: DeclaredApp | undefined;
    for (const { chatAttachments = [] } of messagesByConv[sessionId] ?? []) {
      for (const { kind, payload } of chatAttachments) {
        const results = kind === "content.summary" && isRecord(payload) ? payload["results"] : undefined;
        if (Array.isArray(results)) last = (results.at(-1) as DeclaredApp | undefined) ?? last;
      }
    }
    return last;
  });
