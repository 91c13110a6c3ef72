import { create } from "zustand";
import { type CloudAuthorizationStatus, isCloudAuthorizationUsable } from "#src/services/cloud-consent/index.ts";
import { fetchCloudAuthorizationStatus, mayUseCloudModels } from "#src/stores/cloud-consent/index.ts";
import { selectShownModel, useWorkspaceStore, type ChatModel } from "#src/stores/workspace/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";

/** What the user is asked before a message leaves the house. Without a state the cloud couldn't tell it. */
type Asked = { authorization: CloudAuthorizationStatus | undefined; answer: (isAllowed: boolean) => void };
export const useConsentQuestion = create<{ asked: Asked | null }>(() => ({ asked: null }));

/** A model that runs on the device keeps the message at home. */
const isModelAtHome = ({ sourceType, catalogSource }: ChatModel): boolean =>
  sourceType === "local" && catalogSource !== "cloud";

/** Answers once the user has said yes or no. One question serves all who wait for it. */
function ask(authorization: CloudAuthorizationStatus | undefined): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const before = useConsentQuestion.getState().asked;
  const answer = (isAllowed: boolean) => {
    useConsentQuestion.setState({ asked: null });
    before?.answer(isAllowed);
    resolve(isAllowed);
  };
  useConsentQuestion.setState({ asked: { authorization, answer } });
  return promise;
}

/** Whether a message may go to that model. One that nobody knows counts as one of the cloud. */
export function reviewCloudConsent(model: ChatModel | undefined): true | Promise<boolean> {
  return (model !== undefined && isModelAtHome(model)) || mayUseCloudModels() || review();
}

/** Asks the cloud and, without a yes that holds, the user. */
export async function review(): Promise<boolean> {
  let authorization: CloudAuthorizationStatus | undefined;
  try {
    authorization = await fetchCloudAuthorizationStatus();
    if (isCloudAuthorizationUsable(authorization)) return true;
  } catch (error) {
    console.warn("[privacy] the consent to cloud models can't be read:", error);
    if (error instanceof SessionBoundaryError) return false;
  }
  return ask(authorization);
}

/** The same for a message that another part of the application sends. */
export function reviewMessage(agentId: string, conversationId: string | null): true | Promise<boolean> {
  if (mayUseCloudModels()) return true;
  const model = () => selectShownModel(useWorkspaceStore.getState(), agentId, conversationId);
  const known = model();
  if (known || conversationId === null) return reviewCloudConsent(known);
  const load = useWorkspaceStore.getState().loadAgentModel(agentId, conversationId);
  return Promise.resolve(load)
    .catch(() => {})
    .then(() => reviewCloudConsent(model()));
}
