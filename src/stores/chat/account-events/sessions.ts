import { boundedId, type ChatEvent, isRealSessionId } from "#shared/chat-protocol.ts";
import { t } from "#src/i18n/chat.ts";
import { notifyAgentRemotelyDeleted } from "#src/services/notifications/agent-deleted.ts";
import { notifyDesktopAgentTurn } from "../../notifications/agent-turns.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { markAgentDeletedByRemote } from "../../workspace/remote-deletion.ts";
import { isScheduledReport } from "#src/utils/chat/converters/history-row.ts";
import { renderSubtitle } from "#src/utils/chat/converters/subtitle.ts";
import { useDelegationStateStore } from "../delegation-state.ts";
import { chatFlows } from "../flows.ts";
import { useGoalStateStore } from "../goal-state.ts";
import { acceptDeletion, passOnTexts } from "../sessions/deletion.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { getTurnIdForConv } from "../turns.ts";
import { without } from "#src/utils/without.ts";
import { isListed, refreshSessionsForAgent, scheduleAgentsRefresh } from "./refreshes.ts";
import { admitsAccountHistoryEvent, agentIdForSession, sessionOf, sessionOfTurn, turnOf } from "./scope.ts";

/** Of a report that is told outside its chat. */
const LONGEST_WORDS = 300;

/** A message that was written without this page: by another client, a scheduled task or an agent. */
export function onMessageAppended(event: ChatEvent): void {
  const turnId = turnOf(event);
  const sessionId = sessionOf(event);
  if (!sessionId || isFollowed(sessionId, turnId)) return;
  const owner = agentIdForSession(sessionId, turnId);
  if (!admitsAccountHistoryEvent(sessionId, event, owner)) return;
  const agentId = boundedId(event.data["agent_id"]) ?? owner;
  const { kind, msg_id, role, content } = event.data;
  const data = { ...event.data, session_id: sessionId, ...(agentId && { agent_id: agentId }) };
  chatFlows.applyChatEvent(
    { ...event, data: turnId === undefined ? data : { ...data, turn_id: turnId } },
    { sessionId, by: "server" },
  );
  if (!agentId) return;
  if (isScheduledReport(kind)) {
    const sourceId = String(msg_id);
    const words = typeof content === "string" ? renderSubtitle(content, LONGEST_WORDS) : "";
    const event = { eventId: `cron:${sourceId}`, sourceId, agentId, sessionId, words };
    void notifyDesktopAgentTurn({ ...event, kind: "agent.cron", outcome: "unknown" });
  }
  // Some devices only tell that there is a message.
  if (!isListed(agentId, sessionId) || typeof content !== "string") refreshSessionsForAgent(agentId);
  else
    chatFlows.markConversationActivity(agentId, sessionId, content, {
      markUnread: role !== "user",
      ...(isScheduledReport(kind) && { ending: "answered" }),
    });
}

/** Whether the chat's own socket brings the messages of the turn. */
const isFollowed = (sessionId: string, turnId: string | undefined): boolean =>
  turnId !== undefined &&
  getTurnIdForConv(sessionId) === turnId &&
  chatFlows.getChatClient().isConnected() &&
  chatFlows.getChatConnectionBinding().sessionId === sessionId;

export function onDelegationStatus(event: ChatEvent): void {
  const { turn_id, ts, data } = event;
  const named = { turn: boundedId(data["turn_id"]), session: boundedId(data["session_id"]) };
  const turnId = turn_id ?? named.turn;
  const sessionId = sessionOfTurn(turnId) ?? named.session;
  const contradicts = (named.turn ?? turnId) !== turnId || (named.session ?? sessionId) !== sessionId;
  if (!sessionId || contradicts || !admitsAccountHistoryEvent(sessionId, event)) return;
  useDelegationStateStore.getState().applyStatusEvent({ ...data, session_id: sessionId, turn_id: turnId }, ts);
}

export function onGoalStatus(event: ChatEvent): void {
  const sessionId = sessionOf(event);
  if (!sessionId || !admitsAccountHistoryEvent(sessionId, event)) return;
  useGoalStateStore.getState().applyGoalStatus({ ...event.data, session_id: sessionId });
}

/** The end of a goal is told once. One that no turn works towards has ended while nobody listened. */
export function forgetEndedGoals(): void {
  const { goalBySession, clearSession } = useGoalStateStore.getState();
  const { turnStateBySession } = useTurnStateStore.getState();
  for (const [sessionId, { state }] of goalBySession)
    if (state === "running" && !turnStateBySession.has(sessionId)) clearSession(sessionId);
}

export function onConversationTitle(event: ChatEvent): void {
  const sessionId = sessionOf(event);
  const agentId = sessionId && agentIdForSession(sessionId, turnOf(event));
  if (agentId) chatFlows.applyConversationTitle({ ...event, data: { ...event.data, session_id: sessionId } }, agentId);
}

export function onConversationDeleted({ data }: ChatEvent): void {
  const sessionId = data["session_id"];
  if (isRealSessionId(sessionId)) acceptDeletion(sessionId);
}

export function onAgentDeleted({ data }: ChatEvent): void {
  const agentId = boundedId(data["agent_id"]);
  if (agentId) {
    const agent = useWorkspaceStore.getState().agents.find(({ id }) => id === agentId)?.name;
    const { replacementAgentId } = markAgentDeletedByRemote(agentId);
    if (replacementAgentId) passOnTexts(agentId, replacementAgentId);
    useChatStore.setState(({ conversationsByAgent }) => ({
      conversationsByAgent: without(conversationsByAgent, agentId),
    }));
    const notice = agent && t("chat:deleted.agent", { agent });
    notifyAgentRemotelyDeleted({ agentId, replacementAgentId, notice });
  }
  scheduleAgentsRefresh();
}
