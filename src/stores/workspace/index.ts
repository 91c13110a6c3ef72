export {
  type Agent,
  agentLetterAvatar,
  defaultAgentId,
  isMainAgentId,
  isOnboardingSystemAgent,
  resolveAgentDisplayName,
  resolveLandingAgent,
  toAgentFromLocal,
} from "./agent.ts";
export { selectCurrentAgent, selectShownDevice } from "./agents.ts";
export { startWorkspace } from "./follow-device.ts";
export type { ChatModel } from "./models/chat-model.ts";
export type { ModelFailureAction } from "./models/failure-action.ts";
export { selectNewSessionModelId, selectShownModel } from "./models/selection.ts";
export type { ContentItem, TransferItem } from "./panels.ts";
export { useWorkspaceStore, type WorkspaceState } from "./store.ts";
