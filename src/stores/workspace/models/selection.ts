import { isCloudDefaultModelId } from "#src/services/cloud-models/index.ts";
import type { DeviceModelState } from "#src/services/local-server/index.ts";
import { type ChatModel, toChatModel } from "./chat-model.ts";
import { type CloudModelsData, hasScope, type ModelsData, type ModelScope, withEntry } from "./state.ts";

type State = ModelsData & CloudModelsData;

/** The model that a new conversation of the agent begins with. */
export const selectNewSessionModelId = (state: State, agentId: string): string | null =>
  state.pendingNewSessionModelByAgent[agentId] ??
  (state.modelSelectionAgentId === agentId ? (state.serverDefaultModelId ?? cloudDefaultIn(state)) : null);

const cloudDefaultIn = ({ availableModels, cloudDefaultModelId }: State) =>
  availableModels.some(({ id }) => id === cloudDefaultModelId) ? cloudDefaultModelId : null;

/** The model that the input box of a conversation, or of a new one, shows. */
export function selectShownModel(state: State, agentId: string, sessionId: string | null): ChatModel | undefined {
  if (!hasScope(state, { agentId, sessionId })) return undefined;
  const id =
    sessionId === null
      ? selectNewSessionModelId(state, agentId)
      : (state.sessionModelByConv[sessionId] ?? state.selectedModelId);
  if (id === null) return undefined;
  const catalogSource = isCloudDefaultModelId(id) ? "cloud" : "custom";
  return (
    state.availableModels.find((model) => model.id === id) ?? {
      id,
      name: id,
      model: id,
      sourceType: "api-key",
      catalogSource,
    }
  );
}

/** Turns to another conversation or agent. What is known of its models already shows at once. */
export function entered(state: State, { agentId, sessionId }: ModelScope): Partial<ModelsData> {
  const { availableModels, serverDefaultModelId, modelSelectionAgentId: left } = state;
  const modelsByAgent =
    left === null ? state.modelsByAgent : { ...state.modelsByAgent, [left]: { availableModels, serverDefaultModelId } };
  const known = modelsByAgent[agentId] ?? { availableModels: [], serverDefaultModelId: null };
  const next = {
    ...known,
    modelsByAgent,
    modelStateAvailability: "loading",
    modelSelectionAgentId: agentId,
    modelSelectionSessionId: sessionId,
  } satisfies Partial<ModelsData>;
  if (sessionId !== null) {
    const common = state.defaultModelConvs[sessionId] ? known.serverDefaultModelId : null;
    return { ...next, selectedModelId: state.sessionModelByConv[sessionId] ?? common };
  }
  return { ...next, ...withLiked({ ...state, ...next }, agentId) };
}

/** A new conversation goes on with the model that was chosen last, if the agent still has it. */
export function withLiked(state: ModelsData, agentId: string) {
  const { availableModels, serverDefaultModelId, pendingNewSessionModelByAgent, rememberedModelByAgent } = state;
  const liked = [pendingNewSessionModelByAgent[agentId], rememberedModelByAgent[agentId]].find((id) =>
    availableModels.some((model) => model.id === id),
  );
  const pending = liked === serverDefaultModelId ? undefined : liked;
  return {
    selectedModelId: pending ?? serverDefaultModelId,
    pendingNewSessionModelByAgent: withEntry(pendingNewSessionModelByAgent, agentId, pending),
  };
}

/** `isOutdated`: the conversation was given another model while the device was asked. */
export type Answered = { answer: DeviceModelState; remembered: string | undefined; isOutdated: boolean };

/** The models of a scope, as the device has just told them. */
export function answered(
  state: State,
  { agentId, sessionId }: ModelScope,
  { answer, remembered, isOutdated }: Answered,
): Partial<ModelsData> {
  const cloudIds = new Set(state.cloudCatalogModels.map(({ id }) => id));
  const effective = answer.effective_model_id || null;
  const serverDefaultModelId = answer.default_model_id || (sessionId === null ? effective : state.serverDefaultModelId);
  const next = {
    availableModels: answer.models.map((row) => toChatModel(row, cloudIds)),
    serverDefaultModelId,
    modelStateAvailability: "ready",
    rememberedModelByAgent: withEntry(state.rememberedModelByAgent, agentId, remembered),
  } satisfies Partial<ModelsData>;
  if (sessionId === null) return { ...next, ...withLiked({ ...state, ...next }, agentId) };
  if (isOutdated) return { ...next, selectedModelId: state.sessionModelByConv[sessionId] ?? serverDefaultModelId };
  const own = effective === serverDefaultModelId ? null : effective;
  return {
    ...next,
    selectedModelId: effective ?? serverDefaultModelId,
    sessionModelByConv: withEntry(state.sessionModelByConv, sessionId, own),
    defaultModelConvs: withEntry(state.defaultModelConvs, sessionId, own === null || null),
  };
}
