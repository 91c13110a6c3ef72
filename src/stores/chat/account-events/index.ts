import type { ChatEvent, ChatFrameType } from "#shared/chat-protocol.ts";
import { Scope } from "#shared/scope.ts";
import { getEventsClient } from "#src/services/chat/events-client.ts";
import { buildEventsUrl, EventsConnection } from "#src/services/chat/events-connection.ts";
import { isContractMismatchActive, useContractMismatchStore } from "#src/services/local-server/index.ts";
import { useAuthStore } from "../../auth/index.ts";
import {
  awaitServices,
  getCurrentLocalServerClient,
  hasLostWay,
  shouldAutoConnect,
  useConnectionStore,
} from "../../connection/index.ts";
import { turnEnded } from "../endings/stopped.ts";
import { inOneStep } from "../going-on.ts";
import { STRICT_HISTORY } from "../history/admission.ts";
import { isLoading } from "../history/loads.ts";
import { useChatStore } from "../store.ts";
import { cancelAgentsRefresh, refreshLists, refreshOpenHistory, scheduleAgentsRefresh } from "./refreshes.ts";
import {
  forgetEndedGoals,
  onAgentDeleted,
  onConversationDeleted,
  onConversationTitle,
  onDelegationStatus,
  onGoalStatus,
  onMessageAppended,
} from "./sessions.ts";
import { forgetSnapshot } from "./running.ts";
import { onTurnEnd, onTurnError, onTurnProgress, onTurnSnapshot, onTurnStart } from "./turns.ts";

const PATIENCE_MS = 3000;

const HANDLERS: Partial<Record<ChatFrameType, (event: ChatEvent) => void>> = {
  "turn.start": onTurnStart,
  "turn.progress": onTurnProgress,
  "turn.end": onTurnEnd,
  "turn.snapshot": onTurnSnapshot,
  "message.appended": onMessageAppended,
  "delegation.status": onDelegationStatus,
  "goal.status": onGoalStatus,
  "conversation.title": onConversationTitle,
  "conversation.deleted": onConversationDeleted,
  "agent.created": scheduleAgentsRefresh,
  "agent.updated": scheduleAgentsRefresh,
  "agent.deleted": onAgentDeleted,
  error: (event) => {
    const { code, contract_version: version } = event.data;
    if (code !== "contract_version_mismatch") onTurnError(event);
    else useContractMismatchStore.getState().reportMismatch(typeof version === "number" ? version : undefined);
  },
};

const mayConnect = (): boolean =>
  shouldAutoConnect(useConnectionStore.getState()) &&
  !useAuthStore.getState().sessionExpired &&
  !isContractMismatchActive();

async function address(): Promise<string> {
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("[events-connection] no wsUrl");
  // What the device says of its history must be known before its first frame.
  const [chatUrl] = await Promise.all([
    client.buildChatWsUrl(),
    client.observesReplacementContract(STRICT_HISTORY).catch(() => false),
  ]);
  return buildEventsUrl(chatUrl, client.getAuthToken());
}

let connection: EventsConnection | undefined;

/** Keeps this window up to date with everything that happens in the account's chats. Runs once in every page. */
export function startEventsConnection(): () => void {
  const client = getEventsClient();
  const events = (connection ??= new EventsConnection(client, { address, mayConnect }));
  const scope = new Scope();
  for (const [type, handle] of Object.entries(HANDLERS))
    scope.add(
      client.on(type as ChatFrameType, (event) => isContractMismatchActive() || inOneStep(() => handle(event))),
    );

  // With its list of running turns the device shows that it tells of all that follows. Not each begins with that list.
  let isNew = true;
  let wasConnected = false;
  let patience: ReturnType<typeof setTimeout> | undefined;
  scope.add(
    client.onStatusChange((status) => {
      clearTimeout(patience);
      if (status !== "connected") return;
      // Before the first time they were asked for anyway.
      if (wasConnected) scheduleAgentsRefresh();
      wasConnected = true;
      isNew = true;
      patience = setTimeout(catchUp, PATIENCE_MS);
    }),
  );
  scope.add(() => clearTimeout(patience));
  scope.add(client.onClose(() => void awaitServices()));
  scope.add(
    client.on("turn.snapshot", () => {
      if (!isNew) return;
      isNew = false;
      clearTimeout(patience);
      forgetEndedGoals();
      catchUp();
    }),
  );

  let connected: string | undefined;
  const follow = () => {
    const { result, activeAttemptId } = useConnectionStore.getState();
    const wanted = mayConnect() ? `${result?.deviceSn}:${activeAttemptId}` : undefined;
    if (wanted === connected) return;
    connected = wanted;
    forgetSnapshot();
    if (wanted === undefined) events.disconnect();
    else events.connect();
  };
  scope.add(
    useConnectionStore.subscribe(({ result }, before) => {
      if (hasLostWay(result, before.result) && connected !== undefined) events.connect();
      follow();
    }),
  );
  scope.add(useAuthStore.subscribe(follow));
  scope.add(useContractMismatchStore.subscribe(follow));
  scope.add(() => events.disconnect());
  scope.add(cancelAgentsRefresh);
  follow();
  return () => scope.end();
}

/** What happened while nobody listened, also between the first list and the first connection. */
function catchUp(): void {
  const { activeConversationId } = useChatStore.getState();
  refreshLists();
  turnEnded.tell();
  if (activeConversationId && !isLoading("window", activeConversationId)) refreshOpenHistory(activeConversationId);
}

/** A socket that looks open but has died gives way to a new one. */
export const safeReconnectEvents = (): void => connection?.connect();
