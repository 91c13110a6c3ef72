import type { IMChannel } from "#src/utils/im-channel/channel.ts";
import type { PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import { serviceForPlatform } from "#src/utils/im-channel/scan/services.ts";
import type { ChannelAgent } from "#src/utils/im-channel/states.ts";
import { ScanFirstWizard } from "./scan/scan-first-wizard.tsx";

type SetupWizardProps = {
  platform: PlatformConfig;
  agent: ChannelAgent;
  /** The channel that is signed in anew. */
  channel?: IMChannel | undefined;
  onClose: () => void;
};

export const canSetUp = (platform: PlatformConfig): boolean => serviceForPlatform(platform) !== undefined;

/** The way in which this messenger is connected. */
export function SetupWizard({ platform, agent, channel, onClose }: SetupWizardProps) {
  const service = serviceForPlatform(platform);
  if (!service) return null;
  return <ScanFirstWizard target={{ service, agentId: agent.id, channel }} agentName={agent.name} onClose={onClose} />;
}
