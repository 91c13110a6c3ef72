import { useMemo, useState } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import { steadyMessages } from "#src/utils/chat/timeline/views/steady.ts";
import { madeAt, producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";
import { documentId } from "./workspace-state.ts";

/** When the conversation's agent made its files, the last time, in milliseconds, by the ids of their documents. */
export function useMadeAt(conversationId: string | null): ReadonlyMap<string, number> {
  const [steady] = useState(steadyMessages);
  const messages = useChatStore(({ messagesByConv }) => steady(messagesByConv[conversationId ?? ""]));
  return useMemo(() => {
    const files = messages?.flatMap(({ chatAttachments }) => producedFilesView(chatAttachments)) ?? [];
    return new Map(files.map(({ path, mtime }) => [documentId(path), madeAt(mtime)]));
  }, [messages]);
}
