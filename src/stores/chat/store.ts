import { create, type StateCreator } from "zustand";
import { activationActions } from "./activation.ts";
import { composerActions } from "./composer.ts";
import { connectorActions } from "./connectors/actions.ts";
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
  "removeConversation",
  "deleteChatSession",
  "takeUnsentAlong",
  "renameChatSession",
  "setConversationPinned",
  "markConversationRead",
  "setConversationsInView",
  "prefetchNewSession",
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

/** Nobody hears of a change that is none. */
const quiet =
  <State extends object>(create: StateCreator<State>): StateCreator<State> =>
  (set, get, api) => {
    const change = (wanted: Partial<State> | ((state: State) => Partial<State>), replaces?: boolean): void => {
      if (replaces) return set(wanted as State, true);
      set((state) => {
        const patch = typeof wanted === "function" ? wanted(state) : wanted;
        const names = Object.keys(patch) as (keyof State)[];
        return names.every((name) => Object.is(patch[name], state[name])) ? state : patch;
      });
    };
    api.setState = change;
    return create(change, get, api);
  };

export const useChatStore = create<ChatState & ChatActions>()(
  quiet((set, get) => ({
    ...emptyChatState(),
    ...activationActions(set),
    ...composerActions(set, get),
    ...connectorActions(set, get),
    ...flowActions,
  })),
);
