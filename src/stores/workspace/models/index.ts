import type { StoreApi } from "zustand";
import { ModelChoices } from "./choices.ts";
import { CloudModels } from "./cloud.ts";
import { ModelContext } from "./context.ts";
import { readLastSelectedModel } from "./last-selected.ts";
import { answered } from "./selection.ts";
import { SessionModels } from "./session-models.ts";
import type { CloudModelsData, ModelsData } from "./state.ts";

export type ModelActions = {
  /** True once the models of the conversation, or of the agent's next one, are there. */
  loadAgentModel: (agentId: string, sessionId: string | null) => Promise<boolean>;
  /** The same, and asks the device in any case. */
  fetchAgentModels: (agentId: string, sessionId: string | null) => Promise<boolean>;
  /** For whoever shows the models: keeps them loaded until the result is called. */
  retainAgentModelContext: (agentId: string, sessionId: string | null) => () => void;
  retryAgentModelContext: () => Promise<boolean>;
  /** Before each message. False when the conversation wouldn't answer with the model that it shows. */
  ensureSessionModelBeforeSend: (agentId: string, sessionId: string | null) => Promise<boolean>;
  /** Before the first message of a new conversation: gives it the model that was chosen for it. */
  snapshotCloudDefaultModelForSession: (agentId: string, sessionId: string) => Promise<boolean>;
  /** The user's choice for what is on screen. */
  setSelectedModel: (modelId: string, agentId?: string) => Promise<void>;
  setSessionModel: (agentId: string, sessionId: string, modelId: string) => Promise<boolean>;
  clearSessionModel: (sessionId: string) => Promise<boolean>;
  clearNewSessionModelPreselection: () => void;
  /** Answers the account's default among the cloud's models, or the last one known. */
  refreshCloudDefaultModel: () => Promise<string | null>;
  refreshCloudModels: () => Promise<void>;
};
export type ModelsState = ModelsData & CloudModelsData & ModelActions;

type Store = StoreApi<ModelsData & CloudModelsData & { currentAgentId: string | null }>;

/** What an agent can answer with, and what it does answer with in each conversation. */
export function agentModels(store: Store) {
  const cloud = new CloudModels(store);
  const sessions = new SessionModels(store);
  const choices = new ModelChoices(store, sessions);
  const context = new ModelContext(store, (scope) => {
    const isOutdated = sessions.watch(scope.sessionId);
    return (answer, deviceSn) => {
      const remembered = readLastSelectedModel(deviceSn, scope.agentId);
      store.setState((state) => answered(state, scope, { answer, remembered, isOutdated: isOutdated() }));
      cloud.completeAnswer();
    };
  });

  const actions: ModelActions = {
    loadAgentModel: (agentId, sessionId) => context.load(agentId, sessionId),
    fetchAgentModels: (agentId, sessionId) => context.fetch(agentId, sessionId),
    retainAgentModelContext: (agentId, sessionId) => context.retain(agentId, sessionId),
    retryAgentModelContext: () => context.retry(),
    ensureSessionModelBeforeSend: (_agentId, sessionId) => sessions.settled(sessionId),
    snapshotCloudDefaultModelForSession: (agentId, sessionId) =>
      choices.pin(agentId, sessionId, context.onItsWay(agentId)),
    setSelectedModel: (modelId, agentId) => choices.choose(modelId, agentId ?? store.getState().currentAgentId),
    setSessionModel: (agentId, sessionId, modelId) => sessions.change(agentId, sessionId, modelId),
    clearSessionModel: (sessionId) => {
      const agentId = store.getState().currentAgentId;
      return agentId === null ? Promise.resolve(false) : sessions.change(agentId, sessionId, null);
    },
    clearNewSessionModelPreselection: () => {
      const agentId = store.getState().currentAgentId;
      if (agentId !== null) choices.clearPreselection(agentId);
    },
    refreshCloudDefaultModel: () => cloud.refreshDefault(),
    refreshCloudModels: () => cloud.refreshCatalog(),
  };
  return {
    actions,
    /** Goes on for whoever still shows models. */
    resume: context.reconcile,
    /** Drops everything that is under way. */
    forget: () => [cloud, sessions, choices, context].forEach((part) => part.forget()),
  };
}
