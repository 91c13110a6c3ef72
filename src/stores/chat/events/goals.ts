import { BoundedMap } from "#shared/bounded-map.ts";
import { boundedId, LIFECYCLE_TURN_ID_MAX_CHARS } from "#shared/chat-protocol.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { agentIdForConversation, getTurnIdForConv, ownerOfTurn } from "../turns.ts";
import { replyOfTurn } from "./hosts.ts";
import type { Apply } from "./origin.ts";

/** An agent works on a goal in several turns, of which it starts all but the first by itself. */
export const applyGoalStatus: Apply = ({ turn_id, data }, { sessionId }) => {
  const turnId = boundedId(data["turn_id"], LIFECYCLE_TURN_ID_MAX_CHARS) ?? turn_id;
  const goalId = boundedId(data["goal_id"]);
  if (!turnId || !goalId) return;
  const round = typeof data["round"] === "number" && data["round"] > 0 ? data["round"] : undefined;
  stampReply(sessionId, turnId, { goalId, ...(round !== undefined && { goalRound: round }) });
  if (data["state"] === "running") followRound(sessionId, turnId);
};

function stampReply(convId: string, turnId: string, stamp: { goalId: string; goalRound?: number }): void {
  const reply = replyOfTurn(convId, turnId);
  if (!reply) return;
  useChatStore.setState(({ messagesByConv }) => ({
    messagesByConv: {
      ...messagesByConv,
      [convId]: reduce(messagesByConv[convId] ?? [], { source: "live", host: { id: reply.id }, turn: stamp }),
    },
  }));
}

const followed = new BoundedMap<string, true>();

/** The chat's socket brings the words only of turns that were started or asked for over it. */
function followRound(sessionId: string, turnId: string): void {
  const isKnown = followed.has(turnId) || ownerOfTurn(turnId) !== undefined || getTurnIdForConv(sessionId) === turnId;
  const agentId = agentIdForConversation(sessionId);
  if (isKnown || !agentId || useChatStore.getState().activeConversationId !== sessionId) return;
  if (chatFlows.requestFocusedResumeFromLifecycle(agentId, sessionId, turnId)) followed.set(turnId, true);
}
