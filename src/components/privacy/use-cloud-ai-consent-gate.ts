import type { ChatModel } from "#src/stores/workspace/index.ts";

type CloudAiConsentGate = {
  /** False when the message must not go to that model. `isResolving`: which model it will be isn't known yet. */
  reviewCloudConsent: (model: ChatModel | undefined, isResolving: boolean) => Promise<boolean>;
};

const gate: CloudAiConsentGate = {
  reviewCloudConsent: async (model) => (await import("./review-consent.ts")).reviewCloudConsent(model),
};

/** Asks for the user's agreement before a message leaves the house. */
export const useCloudAiConsentGate = (): CloudAiConsentGate => gate;
