import { join } from "node:path";
import { jsonStateFile } from "#platform/state-file.ts";
import { obsidianCalls } from "#shared/bridge/obsidian-calls.ts";
import { SIMULATED_HOME_SETTING, TUNNEL_DOMAIN_SETTING } from "#shared/cloud-addresses.ts";
import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { isLocalIpv4 } from "#shared/ipv4.ts";
import { uniqueLocalIpv6 } from "#shared/ipv6.ts";
import { verifyRoute } from "../device/check-route.ts";
import { sendTo } from "../device/send-to.ts";
import type { Feature } from "../host.ts";
import { computerName } from "../life/surroundings.ts";
import { keptLinks, ObsidianLinks } from "./links.ts";
import { answersInPublic } from "./public-folder.ts";

const PATIENCE = { connectMs: 3000, timeoutMs: 5000 };

/** Lets Obsidian on this computer work in the files of a device. */
export const obsidian: Feature = ({ serve, folder, log, settings, devices, account, outside, quit }) => {
  const isSimulated = settings[SIMULATED_HOME_SETTING] === "1";
  const links = new ObsidianLinks({
    file: jsonStateFile(join(folder, "obsidian.json"), keptLinks, log),
    computerName: computerName(),
    account: () => account.currentDesktopNotificationSession()?.ownerId,
    send: (request, signal) => sendTo(devices.get(request.sn), request, { run: (exchange) => exchange(signal) }),
    async provenFolder(sn, ips, signal) {
      const hosts = ips.map((ip) => (isLocalIpv4(ip, isSimulated) ? ip : uniqueLocalIpv6(ip)));
      for (const host of new Set(hosts.filter((one) => one !== undefined))) {
        const origin = `http://${host}:${DEVICE_API_PORT}`;
        try {
          await verifyRoute(origin, { sn, identityKey: devices.get(sn)?.identityKey }, signal, PATIENCE);
          return `${origin}/dav/`;
        } catch {
          signal.throwIfAborted();
        }
      }
      return undefined;
    },
    publicDomain: settings[TUNNEL_DOMAIN_SETTING]?.trim().toLowerCase(),
    // No name leads to a simulated home, so its device says itself whether the way is open.
    isPublicReady: (address, signal, device) =>
      isSimulated ? device.isPublic(signal) : answersInPublic(address, signal),
    open: (address) => outside.handOver(address),
  });
  serve(obsidianCalls, {
    connect: (right, agents, way) => links.connect(right, agents, way),
    isPublicReady: (right, address) => links.isPublicReady(right, address),
    disconnect: (right) => links.disconnect(right),
    getState: (sn) => links.state(sn),
  });
  let owner = account.currentDesktopNotificationSession()?.ownerId;
  account.onChanged(() => {
    const now = account.currentDesktopNotificationSession()?.ownerId;
    if (now !== owner) links.cancelAll();
    owner = now;
  });
  quit.addStep("obsidian", () => links.end());
};
