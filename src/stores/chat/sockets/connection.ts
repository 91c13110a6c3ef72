import type { SocketRole } from "#shared/chat-protocol.ts";
import { Scope } from "#shared/scope.ts";
import type { ChatClient } from "#src/services/chat/chat-client.ts";
import { ChatConnection, type ChatConnectionBinding } from "#src/services/chat/chat-connection.ts";
import {
  registerDeviceSessionInvalidationHandler,
  useContractMismatchStore,
} from "#src/services/local-server/index.ts";
import { sessionNumber } from "#src/utils/session/index.ts";
import { hasLostWay, useConnectionStore } from "../../connection/index.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { sessionBelongsToAgent } from "#src/utils/chat/converters/conversation.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { getTurnIdForConv } from "../turns.ts";

const belongsToAgent = (sessionId: string | null, agentId: string | null): boolean =>
  sessionBelongsToAgent(sessionId, agentId, useChatStore.getState().conversationsByAgent[agentId ?? ""]);

function selection(): ChatConnectionBinding {
  const agentId = useWorkspaceStore.getState().currentAgentId;
  const sessionId = useChatStore.getState().activeConversationId;
  return { agentId, sessionId: belongsToAgent(sessionId, agentId) ? sessionId : null };
}

const connection = new ChatConnection({
  device: () => {
    const { phase, result } = useConnectionStore.getState();
    return phase === "connected" ? result?.client : undefined;
  },
  selection,
  belongsToAgent,
  isIdle: (sessionId) => getTurnIdForConv(sessionId) === null,
  epoch: sessionNumber,
  take: (sessionId) => chatFlows.stopBackgroundTurnObserver(sessionId),
  onFrame: (event, sessionId) => chatFlows.applyChatEvent(event, { sessionId, by: "server" }),
  onStatus: (socketStatus) => useConnectionStore.setState({ socketStatus }),
});

/** After a turn the socket has this long before it moves to a better way: the next message may be on its way out. */
const REST_MS = 1000;

/** The socket follows what is shown from now on. The result lets go of it. */
function startChatConnection(): () => void {
  const scope = new Scope();
  scope.add(disconnectChat);
  let resting: ReturnType<typeof setTimeout> | undefined;
  scope.add(() => clearTimeout(resting));
  scope.add(
    useChatStore.subscribe((now, before) => {
      if (now.activeConversationId !== before.activeConversationId) syncChatConnectionToActiveSelection();
      if (now.turnIdBySession === before.turnIdBySession) return;
      clearTimeout(resting);
      resting = setTimeout(() => void connection.follow({ anew: true }), REST_MS);
    }),
  );
  scope.add(
    useWorkspaceStore.subscribe((now, before) => {
      if (now.currentAgentId !== before.currentAgentId) syncChatConnectionToActiveSelection();
    }),
  );
  scope.add(
    useConnectionStore.subscribe((now, before) => {
      if (now.phase === before.phase && now.result === before.result) return;
      void connection.follow({ anew: true, isLost: hasLostWay(now.result, before.result) });
    }),
  );
  scope.add(
    useContractMismatchStore.subscribe(({ mismatch }, before) => {
      if (mismatch === before.mismatch) return;
      if (mismatch) disconnectChat();
      else syncChatConnectionToActiveSelection();
    }),
  );
  scope.add(registerDeviceSessionInvalidationHandler("chat", disconnectChat));
  syncChatConnectionToActiveSelection();
  return () => scope.end();
}

const getChatClient = (): ChatClient => connection.client;
const getChatConnectionBinding = (): ChatConnectionBinding => connection.binding;

/** Nothing that this socket still brings belongs to what comes next. */
const disconnectChat = (): void => connection.disconnect();

/** Settles when the socket is open and bound to exactly this session; fails otherwise. */
const ensureChatSessionConnection = (agentId: string, sessionId: string): Promise<void> =>
  connection.ensure(agentId, sessionId);

/** Binds the socket to what is shown. */
const syncChatConnectionToActiveSelection = (): void => void connection.follow();

/** A new socket for the same session, if it is still the one that is shown. The running turn goes on. */
const safeReconnectChat = (expected: ChatConnectionBinding): Promise<void> => connection.renew(expected);

/** A new socket that asks for the session's running turn. `onResumePrepared` gets the number of that question. */
const recoverChatDelivery = (
  agentId: string,
  sessionId: string,
  onResumePrepared: (generation: number) => boolean,
): Promise<void> => {
  chatFlows.markSessionResumed(sessionId);
  return connection.recover(agentId, sessionId, onResumePrepared);
};

/** Follows a turn that the device has started by itself. False when the socket serves another session. */
const requestFocusedResumeFromLifecycle = (agentId: string, sessionId: string, turnId: string): boolean =>
  getTurnIdForConv(sessionId) === null && connection.followTurn(agentId, sessionId, turnId);

/**
 * The account's socket said that the turn is over, and the page still shows it as running. The socket that should
 * have said so first may be dead, so a new one asks.
 */
function requestFocusedTurnSelfCheck(agentId: string, sessionId: string, turnId: string): void {
  if (getTurnIdForConv(sessionId) === turnId) void connection.renew({ agentId, sessionId });
}

const settleFocusedResumeForEndedTurn = (turnId: string): void => connection.settleTurn(turnId);

/** Where a socket of that role for that session is to be opened. */
const buildChatSessionUrl = (agentId: string, sessionId: string, role: SocketRole): Promise<string> =>
  connection.address(agentId, sessionId, role);

export const connectionFlows = {
  startChatConnection,
  disconnectChat,
  getChatClient,
  getChatConnectionBinding,
  ensureChatSessionConnection,
  syncChatConnectionToActiveSelection,
  safeReconnectChat,
  recoverChatDelivery,
  requestFocusedResumeFromLifecycle,
  requestFocusedTurnSelfCheck,
  settleFocusedResumeForEndedTurn,
  buildChatSessionUrl,
};
