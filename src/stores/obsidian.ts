import { create } from "zustand";
import type { ObsidianLinkResult, ObsidianTrouble } from "#shared/bridge/obsidian-calls.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { withinTime } from "#shared/within-time.ts";
import { t } from "#src/i18n/obsidian.ts";
import { publicWayOf } from "#src/services/devices/public-folder.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { nameOfDevice } from "./connectors/notes-on-device.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";

const PUBLIC_WAY_MS = 10_000;

/** What went wrong, and what helps. */
export const obsidianTroubleText = (trouble: ObsidianTrouble, sn = ""): string =>
  t(`obsidian:trouble.${trouble}`, { device: nameOfDevice(sn) || t("device:outage.yourDevice") });

type Link = { isConnecting: boolean; trouble?: ObsidianTrouble; note?: "agentFailed" | "restart" };

/** By device. Whoever opens the page later still sees how it went. */
export const useObsidianLinks = create<Readonly<Record<string, Link>>>(() => ({}));
subscribeSessionEpochBoundary(() => useObsidianLinks.setState({}, true));

export const linkKey = (sn: string): string => canonicalSn(sn) ?? sn;

const rightOf = async (client: LocalServerClient) => {
  await client.ensureAuth();
  return { deviceSn: client.deviceSn, bearer: client.getAuthToken() ?? "" };
};

/** Connects the vault on this computer with the device, and lets the agents read along. */
export async function connectObsidian(
  client: LocalServerClient,
  agentIds: readonly string[],
): Promise<ObsidianLinkResult> {
  const key = linkKey(client.deviceSn);
  const tell = (link: Link) => useObsidianLinks.setState({ [key]: link });
  tell({ isConnecting: true });
  const failed = { ok: false, error: "device" } as const;
  const ask = async () => {
    const right = await rightOf(client);
    // Without it the vault works at home, so nobody waits long for it.
    const late = () => new Error("no public way in time");
    const way = await withinTime(PUBLIC_WAY_MS, publicWayOf(client), late).catch(() => undefined);
    return desktop()?.obsidian?.connect?.(right, [...agentIds], way);
  };
  const result = (await ask().catch(() => failed)) ?? failed;
  const note = result.ok && (result.hasAgentFailed ? "agentFailed" : result.needsRestart && "restart");
  tell({ isConnecting: false, ...(!result.ok && { trouble: result.error }), ...(note && { note }) });
  return result;
}

/** A plain browser can't look, and believes the device. */
export async function isPublicFolderReady(client: LocalServerClient, address: string): Promise<boolean> {
  const ask = desktop()?.obsidian?.isPublicReady;
  return ask ? ask(await rightOf(client), address) : true;
}

/** Takes this computer's password back. Answers whether it has gone. */
export async function disconnectObsidian(client: LocalServerClient): Promise<boolean> {
  try {
    const isDone = (await desktop()?.obsidian?.disconnect?.(await rightOf(client))) === true;
    if (isDone) useObsidianLinks.setState({ [linkKey(client.deviceSn)]: { isConnecting: false } });
    return isDone;
  } catch {
    return false;
  }
}
