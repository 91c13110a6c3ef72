import { Scope } from "#shared/scope.ts";
import { getEventsClient } from "#src/services/chat/events-client.ts";
import { type GeneratingBinding, StreamLiveness } from "#src/services/chat/stream-liveness.ts";
import { listen } from "#src/services/page/listen.ts";
import { safeReconnectEvents } from "../account-events/index.ts";
import { stopOutlivedTurn } from "../endings/outlived-turns.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { getTurnIdForConv, isPendingTurn } from "../turns.ts";

function getGeneratingChatBinding(): GeneratingBinding | null {
  const { agentId, sessionId } = chatFlows.getChatClient().getSessionHint() ?? {};
  if (!agentId || !sessionId) return null;
  const turnId = getTurnIdForConv(sessionId);
  const isRunning = turnId !== null && !isPendingTurn(turnId);
  return isRunning || useTurnStateStore.getState().turnStateBySession.has(sessionId) ? { agentId, sessionId } : null;
}

const runningSessions = (): string[] =>
  [...useChatStore.getState().turnIdBySession].flatMap(([sessionId, turnId]) =>
    isPendingTurn(turnId) ? [] : [sessionId],
  );

/** Finds out sockets and turns that have gone silent, as long as the page is seen. */
export function startStreamLivenessSupervisor(page: Document = document): () => void {
  const [chat, events] = [chatFlows.getChatClient(), getEventsClient()];
  const liveness = new StreamLiveness({
    events: {
      isConnected: () => events.isConnected(),
      getLastFrameAt: () => events.getLastFrameAt(),
      reconnect: safeReconnectEvents,
    },
    chat: {
      isConnected: () => chat.isConnected(),
      getLastFrameAt: () => chat.getLastFrameAt(),
      getLastInboundFrameAt: () => chat.getLastInboundFrameAt(),
      sendResume: () => chat.sendResume(),
    },
    getGeneratingChatBinding,
    reconnectChat: chatFlows.safeReconnectChat,
    onReturn: () => {
      const sessions = new Set([...runningSessions(), getGeneratingChatBinding()?.sessionId]);
      for (const sessionId of sessions) if (sessionId) chatFlows.markSessionResumed(sessionId);
    },
    onCheck: () => {
      for (const sessionId of runningSessions())
        if (!chatFlows.reclaimStaleTurnIfTimedOut(sessionId)) void stopOutlivedTurn(sessionId);
    },
  });
  const scope = new Scope();
  scope.add(chat.on("turn.resume.ack", () => liveness.noteResumeAnswer()));
  scope.add(() => liveness.setForeground(false));
  const follow = () => liveness.setForeground(page.visibilityState === "visible");
  listen(scope, page, "visibilitychange", follow);
  follow();
  return () => scope.end();
}
