import type { ChatModel } from "./chat-model.ts";
import type { ModelFailureAction } from "./failure-action.ts";

/** Whose models are meant: those of a conversation, or of the agent's next one. */
export type ModelScope = { agentId: string; sessionId: string | null };

type ByAgent = Readonly<Record<string, string>>;

type AgentModels = {
  availableModels: readonly ChatModel[];
  /** The model with which the scope's agent answers unless another one is chosen. */
  serverDefaultModelId: string | null;
};

export type ModelsData = AgentModels & {
  /** What was known last of the agents that the page has turned away from. */
  modelsByAgent: Readonly<Record<string, AgentModels>>;
  modelsLoading: boolean;
  /** For the user, why the last change of a conversation's model failed. */
  modelsError: string | null;
  modelStateAvailability: "loading" | "ready" | "unavailable";
  modelStateRequestInFlight: boolean;
  /** How often a device was really asked. */
  modelStateDispatchCount: number;
  /** When the device is asked again by itself, in milliseconds since 1970. */
  modelStateNextRetryAt: number | null;
  modelStateRetryAttempt: number;
  /** The device has said how long to leave it alone. */
  modelStateRetryRateLimited: boolean;
  modelStateFailureAction: ModelFailureAction;
  /** The scope that the models belong to. */
  modelSelectionAgentId: string | null;
  modelSelectionSessionId: string | null;
  /** The model of the scope. */
  selectedModelId: string | null;
  /** What the next new conversation of an agent begins with, where that isn't the agent's default. */
  pendingNewSessionModelByAgent: ByAgent;
  /** What was chosen last for an agent, in any of its conversations. */
  rememberedModelByAgent: ByAgent;
  /** The models of single conversations. */
  sessionModelByConv: ByAgent;
  /** The conversations that are known to go without a model of their own. */
  defaultModelConvs: Readonly<Record<string, true>>;
};

export const noModels: ModelsData = {
  availableModels: [],
  modelsByAgent: {},
  modelsLoading: false,
  modelsError: null,
  modelStateAvailability: "loading",
  modelStateRequestInFlight: false,
  modelStateDispatchCount: 0,
  modelStateNextRetryAt: null,
  modelStateRetryAttempt: 0,
  modelStateRetryRateLimited: false,
  modelStateFailureAction: "none",
  modelSelectionAgentId: null,
  modelSelectionSessionId: null,
  selectedModelId: null,
  serverDefaultModelId: null,
  pendingNewSessionModelByAgent: {},
  rememberedModelByAgent: {},
  sessionModelByConv: {},
  defaultModelConvs: {},
};

/** What the cloud says, whatever device is connected. */
export type CloudModelsData = {
  cloudDefaultModelId: string | null;
  cloudDefaultModelResolved: boolean;
  cloudCatalogModels: readonly ChatModel[];
};

export const noCloudModels: CloudModelsData = {
  cloudDefaultModelId: null,
  cloudDefaultModelResolved: false,
  cloudCatalogModels: [],
};

export const hasScope = (state: ModelsData, { agentId, sessionId }: ModelScope): boolean =>
  state.modelSelectionAgentId === agentId && state.modelSelectionSessionId === sessionId;

/** Whether the models of exactly this scope are there. */
export const isReadyFor = (state: ModelsData, scope: ModelScope): boolean =>
  state.modelStateAvailability === "ready" && hasScope(state, scope);

/** Without the key when there is no value. */
export function withEntry<T>(entries: Readonly<Record<string, T>>, key: string, value: T | null | undefined) {
  const { [key]: _, ...others } = entries;
  return value == null ? others : { ...others, [key]: value };
}

/** The agent's next new conversation begins with what was chosen last, or with the default. */
export const withoutPending = ({ pendingNewSessionModelByAgent: all }: ModelsData, agentId: string) => ({
  pendingNewSessionModelByAgent: withEntry(all, agentId, null),
});
