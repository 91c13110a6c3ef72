import { useState } from "react";
import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import { keysOf, needsOwnerCode } from "#src/utils/im-channel/keys/platform-keys.ts";
import { isHostedPlatform, type PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import { serviceForPlatform } from "#src/utils/im-channel/scan/services.ts";
import type { ChannelAgent } from "#src/utils/im-channel/states.ts";
import { HostedWizard } from "./hosted/hosted-wizard.tsx";
import { KeyWizard } from "./keys/key-wizard.tsx";
import { WhatsAppCloudWizard } from "./whatsapp-wizard.tsx";
import { ScanFirstWizard } from "./scan/scan-first-wizard.tsx";

type SetupWizardProps = {
  platform: PlatformConfig;
  agent: ChannelAgent;
  /** The channel that is signed in anew. */
  channel?: IMChannel | undefined;
  /** The bot of the makers that answers there until this one does. */
  replaces?: string | undefined;
  onClose: () => void;
};

const WHATSAPP = "whatsapp_cloud";

export const canSetUp = (platform: PlatformConfig): boolean =>
  platform.id === WHATSAPP || serviceForPlatform(platform) !== undefined || keysOf(platform.id) !== undefined;

/** The way in which this messenger is connected. */
export function SetupWizard({ platform, agent, channel, replaces, onClose }: SetupWizardProps) {
  const service = serviceForPlatform(platform);
  const isHosted = !channel && isHostedPlatform(platform);
  const [isTyped, setTyped] = useState(
    !isHosted && (!service || (channel !== undefined && needsOwnerCode(platform, channel))),
  );
  const [made, setMade] = useState<IMChannel>();
  if (platform.id === WHATSAPP)
    return <WhatsAppCloudWizard target={{ agentId: agent.id, agentName: agent.name, channel }} onClose={onClose} />;
  if (isHosted && !isTyped) {
    const target = { platform, agentId: agent.id, agentName: agent.name, replaces };
    return <HostedWizard target={target} onType={() => setTyped(true)} onClose={onClose} />;
  }
  if (isTyped || !service) {
    const target = { platform, agentId: agent.id, agentName: agent.name, channel, made };
    return <KeyWizard target={target} onClose={onClose} />;
  }
  const type = (broken: IMChannel | undefined) => {
    setMade(broken);
    setTyped(true);
  };
  return (
    <ScanFirstWizard
      target={{ service, agentId: agent.id, channel }}
      agentName={agent.name}
      onType={keysOf(platform.id) && type}
      onClose={onClose}
    />
  );
}
