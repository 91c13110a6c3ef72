import { useMemo } from "react";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import type { ProducedFile } from "#src/utils/chat-text/produced-files-view.ts";
import { ProducedFilesList } from "../../chat-content/produced-files/produced-files-list.tsx";
import { ApprovalPrompt } from "./approval-prompt.tsx";
import { ErrorRecoveryCard } from "../cards/error-recovery-card.tsx";
import { TodoListCard } from "../cards/todo-list-card.tsx";
import { isTerminal } from "#src/stores/chat/timeline/status-rank.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { replyPath } from "./reply-path.ts";
import { useMessageContext } from "./surroundings.ts";

type MessageCardsProps = { message: Message; files: ProducedFile[] };

/** What a reply carries beside its text. Boxes hang out, so that their words stand on the text's left edge. */
export function MessageCards({ message, files }: MessageCardsProps) {
  const surroundings = useMessageContext();
  const replies = useMemo(() => replyPath(message, surroundings), [message, surroundings]);
  const { todoList, errorRecovery } = message;
  return (
    <div className="-ml-(--column-inset) grid gap-3 not-empty:py-2">
      {todoList && todoList.items.length > 0 && (
        <TodoListCard data={todoList} interrupted={message.aborted === true} settled={isTerminal(message)} />
      )}
      {files.length > 0 && <ProducedFilesList files={files} />}
      <ApprovalPrompt message={message} replies={replies} />
      {errorRecovery && !message.aborted && <Recovery message={message} />}
    </div>
  );
}

function Recovery({ message }: { message: Message }) {
  const { agentId, entryId, onErrorRecoveryAction } = useMessageContext();
  const recovery = message.errorRecovery!;
  const { cta } = recovery;
  return (
    <ErrorRecoveryCard
      recovery={recovery}
      onAction={onErrorRecoveryAction && cta && (() => onErrorRecoveryAction(cta.kind, cta.label))}
      onRetry={
        recovery.errorType === "unrecoverable"
          ? undefined
          : () => void useChatStore.getState().retryAgentReply(message.id, agentId, entryId)
      }
    />
  );
}
