import { create } from "zustand";
import { useCloudAiConsentGate } from "#src/components/privacy/use-cloud-ai-consent-gate.ts";
import { useRest } from "#src/components/workspace/use-rest.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import { answerIn } from "#src/stores/chat/send/to-agent.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { officeAgentCommands, WITHDRAWN } from "./chat-gateway.ts";
import {
  INITIAL_OFFICE_AGENT_INTERACTION_FEEDBACK,
  type OfficeAgentInteractionEvent,
  type OfficeAgentInteractionFeedback,
  reduceOfficeAgentInteractionFeedback,
} from "./feedback.ts";
import type { OfficeAgentLiveReply } from "./live-reply.ts";

interface Talk {
  /** Counts the commands, so that a late word of an earlier one changes nothing. */
  count: number;
  feedback: OfficeAgentInteractionFeedback;
  reply?: OfficeAgentLiveReply;
}
const noTalk: Talk = { count: 0, feedback: INITIAL_OFFICE_AGENT_INTERACTION_FEEDBACK };
/** They outlive the windows in which they began. Those of another account or device are never seen. */
const useTalks = create<{ talks: ReadonlyMap<string, Talk> }>(() => ({ talks: new Map() }));

const keyOf = (agentId: string) => `${currentChatResourceKey()}\n${agentId}`;
const talkAt = (key: string): Talk => useTalks.getState().talks.get(key) ?? noTalk;
const change = (key: string, talk: Partial<Talk>) =>
  useTalks.setState(({ talks }) => ({ talks: new Map(talks).set(key, { ...(talks.get(key) ?? noTalk), ...talk }) }));
const tell = (key: string, event: OfficeAgentInteractionEvent) =>
  change(key, { feedback: reduceOfficeAgentInteractionFeedback(talkAt(key).feedback, event) });

/** The conversation that the last command from here went to. */
export const useCommandedConversation = (agentId: string): string | undefined =>
  useTalks(({ talks }) => talks.get(keyOf(agentId))?.reply?.conversationId);

export interface OfficeCommand {
  text: string;
  attachments: readonly MessageAttachment[];
  /** The conversation whose question it answers. Another one may come before it leaves. */
  answers: string | undefined;
  /** The one question to which it is a button's answer. What was typed answers the one that stands there then. */
  questionItemId?: string | undefined;
  /** It stands in its conversation. */
  onAccepted: () => void;
  /** It couldn't be sent, or was taken back while it waited: it returns to where it was written. */
  onReturned: (text: string) => void;
}

/** Sends commands to one agent, and tells how its answer comes along. */
export function useOfficeTalk(agentId: string) {
  const key = keyOf(agentId);
  const { feedback, reply } = useTalks(({ talks }) => talks.get(key) ?? noTalk);
  const { reviewCloudConsent } = useCloudAiConsentGate();
  const send = async (command: OfficeCommand) => {
    const { text, attachments, answers, onAccepted, onReturned } = command;
    // What it has to wait for can take a minute, and a yes counts for no question that comes meanwhile.
    const questionItemId =
      command.questionItemId ?? (answers === undefined ? undefined : answerIn(answers)?.questionItemId);
    const count = talkAt(key).count + 1;
    change(key, { count });
    const isLatest = () => talkAt(key).count === count;
    tell(key, { type: "dispatch-started" });
    const { passSendGate } = await useRest.load();
    const isMeant = await passSendGate({ agentId, conversationId: null, reviewCloudConsent });
    // Who has pressed stop meanwhile doesn't want it any more.
    const isWanted = talkAt(key).feedback.phase === "sending" || !isLatest();
    if (!isMeant?.() || !isWanted) {
      onReturned(text);
      if (isLatest()) tell(key, { type: "dispatch-cancelled" });
      return;
    }
    let isAccepted = false;
    const callbacks = {
      onAccepted: () => {
        isAccepted = true;
        onAccepted();
      },
      onReply: (next: OfficeAgentLiveReply) => {
        if (isLatest()) change(key, { reply: next });
      },
    };
    const result = await officeAgentCommands.dispatch(agentId, text, attachments, callbacks, answers, questionItemId);
    if (!result.ok && (!isAccepted || result.error === WITHDRAWN)) onReturned(text);
    if (!isLatest()) return;
    if (result.ok) tell(key, { type: "dispatch-succeeded", summary: result.summary });
    else if (result.error === "interrupted") tell(key, { type: "dispatch-cancelled" });
    else tell(key, { type: "dispatch-failed", errorCode: result.error });
  };
  const stop = () => {
    tell(key, { type: "dispatch-cancel-requested" });
    void officeAgentCommands.cancel(agentId);
  };
  return { feedback, reply, send, stop, edited: () => tell(key, { type: "edited" }) };
}
