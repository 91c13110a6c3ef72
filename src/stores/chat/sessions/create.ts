import { type LocalServerClient, LocalTransportError } from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { makeConnectionGuard, useConnectionStore } from "../../connection/index.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { conversationActivationPatch } from "../activation.ts";
import { provisionalId } from "#src/utils/chat/composer-keys.ts";
import { giveNewChatConnectors } from "../connectors/new-chat.ts";
import type { Choice } from "../connectors/selection.ts";
import { clampSessionTitle } from "#src/utils/chat/converters/conversation.ts";
import { chatFlows } from "../flows.ts";
import { currentChatResourceKey } from "../principal.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import { isChatSessionUnavailable } from "./unavailable.ts";
import { sessionOnItsWay, takePooledNewSession } from "./new-session-pool.ts";
import { sessionConnectorOverrideAuthorityKey } from "./route-receipt.ts";

const MOST_AWAITING = 64;

export type CreateSessionOptions = {
  title?: string;
  /** False leaves the shown conversation. A function is asked when the session is there. */
  activate?: boolean | (() => boolean);
  /** The agent's chat opens next time as it would have without this one. */
  preserveLastConversation?: boolean;
  /** The caller shows the new conversation itself. */
  deferActivation?: boolean;
  /** What was chosen for the agent's next chat goes into this one. */
  consumeProvisionalConnectorOverrides?: boolean;
};

/** Makes a session on the device and answers its id. Fails when device or account change meanwhile. */
export async function createSession(agentId: string, options: CreateSessionOptions = {}): Promise<string> {
  const { title, activate = true } = options;
  const connection = useConnectionStore.getState().result;
  if (!connection) throw new Error("[chat] createSession: no device is connected");
  const { client, deviceSn } = connection;
  const assertCurrentAuthority = captureAuthority(deviceSn);
  assertCurrentAuthority();
  if (activate) useChatStore.setState({ creatingNewSession: true });
  try {
    await sessionOnItsWay(agentId);
    assertCurrentAuthority();
    const sessionId = takePooledNewSession(agentId) ?? (await makeSession(client, agentId));
    assertCurrentAuthority(sessionId);
    let connectors: Choice | undefined;
    if (options.consumeProvisionalConnectorOverrides) {
      await giveModel(agentId, sessionId);
      connectors = await giveNewChatConnectors(client, agentId, sessionId);
    }
    if (title) await giveTitle(client, agentId, sessionId, title);
    assertCurrentAuthority(sessionId);
    useChatStore.setState((state) => createdPatch(state, client, agentId, sessionId, options, connectors));
    if (title) void chatFlows.fetchSessions(agentId);
    return sessionId;
  } finally {
    if (activate) useChatStore.setState({ creatingNewSession: false });
  }
}

/** An empty session that nobody writes in is shown nowhere, so one whose answer was lost is simply made anew. */
async function makeSession(client: LocalServerClient, agentId: string): Promise<string> {
  const make = async () => (await client.createChatSession(agentId)).id;
  return make().catch((error: unknown) => {
    if (error instanceof LocalTransportError || isUnclear(error)) return make();
    throw error;
  });
}

function captureAuthority(deviceSn: string): (sessionId?: string) => void {
  const isOver = makeConnectionGuard(deviceSn);
  const epoch = useChatStore.getState().connectorAuthorityEpoch;
  return (sessionId) => {
    const { connectorAuthorityEpoch, historyFailureWindowOverflow } = useChatStore.getState();
    const isLost = sessionId !== undefined && isChatSessionUnavailable(sessionId);
    if (isOver() || connectorAuthorityEpoch !== epoch || historyFailureWindowOverflow || isLost)
      throw new Error("[chat] createSession: stale connection authority");
  };
}

/** Another model than the chosen one would answer, so the message stays with whoever wrote it. */
async function giveModel(agentId: string, sessionId: string): Promise<void> {
  if (!(await useWorkspaceStore.getState().snapshotCloudDefaultModelForSession(agentId, sessionId)))
    throw new Error("[chat] createSession: the device didn't take the chosen model");
}

/** Nobody loses a chat over its title. */
const giveTitle = (client: LocalServerClient, agentId: string, sessionId: string, title: string) =>
  client.patchChatSession(agentId, sessionId, { title: clampSessionTitle(title) }).catch((error: unknown) => {
    console.warn("[chat] naming the new session failed:", error);
  });

function createdPatch(
  state: ChatState,
  client: LocalServerClient,
  agentId: string,
  sessionId: string,
  {
    activate = true,
    deferActivation,
    preserveLastConversation,
    consumeProvisionalConnectorOverrides,
  }: CreateSessionOptions,
  connectors: Choice | undefined,
): Partial<ChatState> {
  const isActivated = typeof activate === "function" ? activate() : activate;
  const { [provisionalId(agentId)]: _draft, ...overrides } = state.connectorOverridesByConv;
  const awaiting = { sessionId, resourceKey: currentChatResourceKey() };
  return {
    // Nothing is stored yet, so there is nothing to load.
    messagesByConv: { [sessionId]: [], ...state.messagesByConv },
    sessionsAwaitingFirstSend: [...state.sessionsAwaitingFirstSend, awaiting].slice(-MOST_AWAITING),
    connectorOverrideAuthorityByConv: {
      ...state.connectorOverrideAuthorityByConv,
      [sessionId]: sessionConnectorOverrideAuthorityKey(state.connectorAuthorityEpoch, client, agentId, sessionId),
    },
    ...(consumeProvisionalConnectorOverrides && {
      connectorOverridesByConv: connectors ? { ...overrides, [sessionId]: connectors } : overrides,
    }),
    ...(isActivated && { pendingCreatedSession: { sessionId } }),
    ...(isActivated &&
      !deferActivation && {
        ...conversationActivationPatch(state, sessionId),
        loadingHistory: false,
      }),
    ...(!preserveLastConversation && {
      lastConversationIdByAgent: { ...state.lastConversationIdByAgent, [agentId]: sessionId },
    }),
  };
}
