import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { KeyFlow, type KeyFlowTarget } from "#src/stores/im-channel/keys/flow.ts";
import { keyStepsOf, needsOwnerCode } from "#src/utils/im-channel/keys/platform-keys.ts";
import { platformDisplayName } from "#src/utils/im-channel/presentation.ts";
import { IMChannelSetupDialog } from "../setup-dialog.tsx";
import { KeyFlowSteps } from "./key-flow-steps.tsx";

/** Connects a bot of the user's own in a window. */
export function KeyWizard({ target, onClose }: { target: KeyFlowTarget; onClose: () => void }) {
  const { t } = useTranslation("imChannel");
  const [flow] = useState(() => new KeyFlow(target));
  useEffect(() => flow.enter(), [flow]);
  const { step } = useStore(flow.view);
  const steps = keyStepsOf(target.platform, target.channel);
  const platform = platformDisplayName(target.platform);
  const { channel } = target;
  const title = !channel
    ? "keys.title"
    : needsOwnerCode(target.platform, channel)
      ? "wizard.pair"
      : "wizard.reconfigure";
  return (
    <IMChannelSetupDialog
      title={t(title, { platform })}
      steps={steps.map((id) => ({ id, label: t(`keys.step.${id}`) }))}
      currentStep={steps.indexOf(step) + 1}
      onClose={onClose}
    >
      <KeyFlowSteps flow={flow} onDone={onClose} />
    </IMChannelSetupDialog>
  );
}
