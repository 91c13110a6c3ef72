import { CloudOff } from "lucide-react";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { useTranslation } from "#src/i18n/obsidian.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isMissingListError } from "#src/services/local-server/missing-route.ts";
import { DeviceSubPage, useDeviceOfPage } from "../../devices/device-sub-page.tsx";
import { SoftwareButton } from "../../settings/software-button.tsx";
import { AgentAccess } from "./agent-access.tsx";
import { ByHand } from "./by-hand.tsx";
import { NetworkFolder } from "./network-folder.tsx";
import { usePublicFolder } from "./public-access.tsx";
import { VaultLink } from "./vault-link.tsx";

const LOOK_MS = 5000;

/** The user's notes in the device's files: the vault on this computer, and who else may use them. */
export const ObsidianPage = () => <DeviceSubPage>{(client) => <ObsidianOf client={client} />}</DeviceSubPage>;

function ObsidianOf({ client }: { client: LocalServerClient }) {
  const { name } = useDeviceOfPage();
  const { t } = useTranslation("obsidian");
  /** Null for a device that has no such folder. */
  const folder = useLoaded(`network folder of ${client.deviceSn}`, async () => {
    try {
      const [{ enabled }, passwords] = await Promise.all([client.getDavState(), client.listDavCredentials()]);
      return { isOn: enabled === true, passwords };
    } catch (error) {
      if (isMissingListError(error)) return null;
      throw error;
    }
  });
  const agents = useLoaded(`who reads notes on ${client.deviceSn}`, async () => {
    const all = await client.getAgents();
    const levels = await Promise.all(all.map(({ id }) => client.getAgentDataAccess(id)));
    return all.map(({ id, name: called }, at) => ({ id, name: called, level: levels[at]?.level }));
  });
  const { refresh: lookIfPublic } = usePublicFolder(client);
  // Whoever sets Obsidian up on a phone sees here when it has come.
  useLookAgain(!!folder.value?.passwords.length && LOOK_MS, () => void folder.refresh());
  if (folder.hasFailed) return <DataUnavailableState availability="error" onAction={folder.retry} />;
  if (folder.value === null)
    return (
      <EmptyState
        icon={CloudOff}
        title={t("unsupported", { device: name })}
        action={<SoftwareButton deviceSn={client.deviceSn} />}
      />
    );
  if (!folder.value) return <SkeletonText lines={6} />;
  const lookAgain = () => Promise.all([folder.refresh(), agents.refresh(), lookIfPublic()]);
  const mainAgent = agents.value?.[0]?.id;
  const passwordIds = folder.value.passwords.map(({ id }) => id);
  const { isOn } = folder.value;
  const link = { client, device: name, mainAgent, passwordIds, isOn, onChanged: lookAgain };
  return (
    <>
      <VaultLink {...link} />
      {agents.value && agents.value.length > 0 && (
        <AgentAccess client={client} agents={agents.value} onChanged={agents.refresh} />
      )}
      <ByHand client={client} device={name} isOn={isOn} onChanged={folder.refresh} />
      <NetworkFolder client={client} device={name} folder={folder.value} onChanged={folder.refresh} />
    </>
  );
}
