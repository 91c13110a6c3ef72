import { useMemo, useState } from "react";
import { shallow } from "zustand/shallow";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { turnRepliesView } from "#src/utils/chat/timeline/views/replies.ts";
import { PENDING_TURN_PREFIX } from "#src/utils/chat/turn-intent.ts";
import { useKept } from "../use-kept.ts";
import { resolveChatTurnStatusRail, retainChatTurnStatusRailDuringHandoff, type TurnStatusRail } from "./rail.ts";
import { buildChatTurnStatusTimeline } from "./rail-rows.ts";
import { withSessionProcessingPlaceholder } from "./turn-surface.ts";

type Replies = ReadonlyMap<string, readonly Message[]>;
const hasSameReplies = (earlier: Replies, now: Replies) =>
  earlier.size === now.size && [...now].every(([id, replies]) => shallow(earlier.get(id), replies));

/** A conversation as it is drawn: what the user said inside a turn stands there, and no turn is without a sign. */
export function useConversationRows(agentId: string, conversationId: string | null, messages: readonly Message[]) {
  const { byHostId, standing } = useMemo(() => {
    const { embeddedUserIds, byHostId } = turnRepliesView(messages);
    return { byHostId, standing: messages.filter(({ id }) => !embeddedUserIds.has(id)) };
  }, [messages]);
  const model = useTurnStatusRail(agentId, conversationId, standing);
  return {
    rows: useMemo(() => buildChatTurnStatusTimeline(standing, model), [standing, model]),
    replies: useKept(byHostId, hasSameReplies),
  };
}

function useTurnStatusRail(
  agentId: string,
  convId: string | null,
  messages: readonly Message[],
): TurnStatusRail | undefined {
  const activeTurnId = useChatStore(({ turnIdBySession }) => turnIdBySession.get(convId ?? ""));
  const feedback = useChatStore(({ feedbackPhaseByTurn }) => {
    const own = [...feedbackPhaseByTurn.values()].filter((one) => one.convId === convId && one.agentId === agentId);
    return own.find(({ turnId }) => turnId === activeTurnId) ?? own.at(-1);
  });
  const terminalTurnId = useChatStore(({ terminalPaintByTurn }) =>
    activeTurnId && terminalPaintByTurn.has(activeTurnId) ? activeTurnId : undefined,
  );
  const isNew = useChatStore(({ sessionsAwaitingFirstSend }) =>
    sessionsAwaitingFirstSend.some(({ sessionId }) => sessionId === convId),
  );
  const hasStreamingBuffer = useChatStore(
    ({ streamingByMsgId }) =>
      activeTurnId !== undefined &&
      messages.findLast(({ id, turnId }) => turnId === activeTurnId && streamingByMsgId[id]?.trim()) !== undefined,
  );
  // Before the device has named the turn, the feedback tells more than "working".
  const isNamed = activeTurnId !== undefined && !activeTurnId.startsWith(PENDING_TURN_PREFIX);
  const shown = useMemo(
    () => withSessionProcessingPlaceholder(messages, isNamed && !feedback),
    [messages, isNamed, feedback],
  );

  const situation = { messages: shown, activeTurnId, convId, agentId, hasStreamingBuffer };
  const resolved = resolveChatTurnStatusRail({ ...situation, feedback });
  const [previous, remember] = useState<TurnStatusRail>();
  const model = retainChatTurnStatusRailDuringHandoff({
    ...situation,
    resolved,
    previous,
    terminalTurnId,
    coldSendTargetConvId: isNew ? (convId ?? undefined) : undefined,
    visibleSendPending: feedback !== undefined,
  });
  if (shallow(previous, model)) return previous;
  remember(model);
  return model;
}
