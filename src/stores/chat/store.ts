import { create } from "zustand";
import { activationActions } from "./activation.ts";
import { composerActions } from "./composer.ts";
import { connectorActions } from "./connectors.ts";
import { chatFlows, type ChatFlows, chatFlowsFilled } from "./flows.ts";
import { type ChatState, emptyChatState } from "./state.ts";

export type { ChatState, HistoryLoadFailure } from "./state.ts";

/** The flows that screens and other features may start. */
const FLOWS = [
  "sendMessage",
  "sendToAgent",
  "sendToAgentAndWait",
  "cancelCurrentTurn",
  "retryMessage",
  "retryAgentReply",
  "restoreQueuedMessage",
  "cancelQueuedMessage",
  "steerQueuedMessage",
  "moveQueuedMessage",
  "respondCronAction",

  "createSession",
  "createNewConversation",
  "removeConversation",
  "deleteChatSession",
  "renameChatSession",
  "setConversationPinned",
  "markConversationRead",
  "fetchSessions",
  "fetchSessionsForAgents",

  "loadChatSessionHistory",
  "loadIncrementalHistory",
  "loadTurnActivities",
  "loadOlderHistory",
  "loadAroundMessage",
  "loadNewerHistory",

  "scrub",
] as const satisfies (keyof ChatFlows)[];
type FlowName = (typeof FLOWS)[number];

/** A call that comes before the flows waits for them. */
const startFlow =
  (name: FlowName) =>
  (...given: never[]): unknown => {
    const start = (): unknown => {
      const flow: (...given: never[]) => unknown = chatFlows[name];
      return flow(...given);
    };
    return name in chatFlows ? start() : chatFlowsFilled.then(start);
  };
const flowActions = Object.fromEntries(FLOWS.map((name) => [name, startFlow(name)])) as Pick<ChatFlows, FlowName>;

type ChatActions = typeof flowActions &
  ReturnType<typeof activationActions> &
  ReturnType<typeof composerActions> &
  ReturnType<typeof connectorActions>;

export const useChatStore = create<ChatState & ChatActions>((set, get) => ({
  ...emptyChatState(),
  ...activationActions(set),
  ...composerActions(set, get),
  ...connectorActions(set, get),
  ...flowActions,
}));
