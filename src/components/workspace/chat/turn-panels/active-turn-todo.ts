import { useMemo } from "react";
import type { ChatState } from "#src/stores/chat/state.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { TodoList } from "#src/utils/chat/timeline/records.ts";

type Turns = Pick<ChatState, "activeConversationId" | "currentTurnId" | "turnIdBySession" | "messagesByConv">;

/** The task list of the turn that runs in the open conversation. */
export function activeTurnTodo(state: Turns): TodoList | undefined {
  const { activeConversationId: conversation, currentTurnId, turnIdBySession, messagesByConv } = state;
  if (!conversation || currentTurnId === null || turnIdBySession.get(conversation) !== currentTurnId) return undefined;
  const messages = messagesByConv[conversation] ?? [];
  for (let at = messages.length - 1; at >= 0; at--) {
    const { role, turnId, agentStatus, todoList } = messages[at]!;
    if (role !== "agent" || (turnId && turnId !== currentTurnId)) continue;
    if (!turnId && agentStatus !== "thinking" && agentStatus !== "streaming") return undefined;
    if (agentStatus === "error") return undefined;
    if (todoList && todoList.items.length > 0) return todoList;
  }
  return undefined;
}

/** The same record for as long as the list is the same. */
export function useActiveTurnTodo(): { todo: TodoList } | undefined {
  const todo = useChatStore(activeTurnTodo);
  return useMemo(() => todo && { todo }, [todo]);
}
