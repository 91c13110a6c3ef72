import { useEffect, useEffectEvent } from "react";
import { NasSpaceType } from "#shared/device-files.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { listHardwareConnectorCatalog, visibleHardwareConnectorDefinitions } from "#src/services/hardware/catalogue.ts";
import { listKnownClients } from "#src/services/hardware/client-devices.ts";
import { listPowerShellComputers } from "#src/services/hardware/computers.ts";
import { protocolAdaptersOf } from "#src/services/hardware/protocol.ts";
import { listHomeAssistantDevices } from "#src/services/hardware/smart-home.ts";
import { listVoiceEndpoints } from "#src/services/hardware/voice-terminals.ts";
import { isMissingListError, isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus, whileSeen } from "#src/services/page/on-return.ts";

/** Disks are plugged in, and computers switched on, while somebody looks. */
const LOOK_MS = 10_000;

async function plugged(client: LocalServerClient) {
  const { spaces } = await client.getNasSpaces({});
  return spaces
    .filter(({ type, path }) => type === NasSpaceType.External && path.trim())
    .map(({ path, name, external }) => {
      const { storage_name, fs_type = "", total_size = 0, used_size = 0 } = external ?? {};
      const ownName = storage_name?.trim() || name.trim() || path.split("/").findLast(Boolean) || path;
      const [total, used] = [Math.max(0, total_size), Math.max(0, used_size)];
      return { path, name: ownName, fsType: fs_type.trim().toUpperCase(), totalSize: total, usedSize: used };
    });
}
export type PluggedDisk = Awaited<ReturnType<typeof plugged>>[number];

async function catalogueOf(client: LocalServerClient) {
  const catalogue = await listHardwareConnectorCatalog(client).catch((error: unknown) => {
    // A device without a catalogue offers nothing that could be added.
    if (isMissingListError(error)) return undefined;
    throw error;
  });
  if (!catalogue) return { entries: [], adapters: [] };
  return { entries: visibleHardwareConnectorDefinitions(catalogue), adapters: protocolAdaptersOf(catalogue) };
}

/** Undefined where the device has never heard of it. */
const smartHomeOf = async (client: LocalServerClient) => {
  const devices = await listHomeAssistantDevices(client).catch((error: unknown) => {
    if (isMissingRouteError(error)) return undefined;
    throw error;
  });
  return { isOffered: devices !== undefined, count: devices?.filter(({ imported }) => imported).length ?? 0 };
};

/** Everything at home that a device knows of, and what could still be added. */
export function useThings(client: LocalServerClient) {
  const key = (kind: string) => `at home ${client.deviceSn} ${kind}`;
  const lists = {
    catalogue: useLoaded(key("catalogue"), () => catalogueOf(client)),
    cameras: useLoaded(key("cameras"), () => client.listHardwareCameras()),
    printers: useLoaded(key("printers"), () => client.listHardwarePrinter3D()),
    screens: useLoaded(key("screens"), () => client.listTVTargets()),
    speakers: useLoaded(key("speakers"), () => listVoiceEndpoints(client)),
    servers: useLoaded(key("servers"), () => client.listProtocolConnections()),
    clients: useLoaded(key("clients"), async () => (await listKnownClients(client)).devices),
    computers: useLoaded(key("computers"), () => listPowerShellComputers(client)),
    smartHome: useLoaded(key("smart home"), () => smartHomeOf(client)),
    disks: useLoaded(key("disks"), () => plugged(client)),
  };
  const lookAgain = useEffectEvent(() => {
    for (const list of [lists.disks, lists.computers, lists.clients]) void list.refresh();
  });
  useEffect(() => {
    const look = () => lookAgain();
    const ends = [whileSeen(look, { everyMs: LOOK_MS }), onFocus(look)];
    return () => ends.forEach((end) => end());
  }, []);
  const all = Object.values(lists);
  return {
    ...lists,
    isLoading: all.some(({ value, hasFailed }) => value === undefined && !hasFailed),
    hasFailed: all.some((list) => list.hasFailed),
    retry: () => all.filter((list) => list.hasFailed).forEach((list) => list.retry()),
  };
}
export type Things = ReturnType<typeof useThings>;
