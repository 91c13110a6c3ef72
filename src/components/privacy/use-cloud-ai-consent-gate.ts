import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import type { ChatModel } from "#src/stores/workspace/index.ts";
import { demoAccount } from "#src/utils/demo-account.ts";
import { getRegion } from "#src/utils/session/index.ts";

type CloudAiConsentGate = {
  /** False when the message must not go to that model. `isResolving`: which model it will be isn't known yet. */
  reviewCloudConsent: (model: ChatModel | undefined, isResolving: boolean) => Promise<boolean>;
};

const gate: CloudAiConsentGate = {
  reviewCloudConsent: async (model) => {
    // A model that runs on the device keeps the message at home. Those of a simulated home are simulated, too.
    if ((model && isModelAtHome(model)) || demoAccount(getRegion())) return true;
    notify.error(t("chat:panel.consentToCome"), { id: "cloud-ai-consent" });
    return false;
  },
};

const isModelAtHome = ({ sourceType, catalogSource }: ChatModel): boolean =>
  sourceType === "local" && catalogSource !== "cloud";

/** Asks for the user's agreement before a message leaves the house. Nobody can be asked yet, so none leaves. */
export const useCloudAiConsentGate = (): CloudAiConsentGate => gate;
