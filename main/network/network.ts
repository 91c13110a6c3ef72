import type { ShellWindow } from "#platform/shell.ts";
import { networkCalls } from "#shared/bridge/network-calls.ts";
import { cloudAddresses } from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import { mayReach } from "../device/window-rights.ts";
import type { Feature } from "../host.ts";
import { NetFetch } from "./net-fetch.ts";

export const network: Feature = ({ serve, settings, devices, tunnels }) => {
  const gateways = REGIONS.flatMap((region) => cloudAddresses(settings, region)?.gateway ?? []);
  const origins = new Set(gateways.map((gateway) => new URL(gateway).origin));
  const isOwnTunnel = ({ page }: ShellWindow, address: string) =>
    page !== undefined && tunnels.ofPages.isOwnedLoopbackTunnelUrl(page, address);
  const { netFetch, abortNetFetch } = new NetFetch(
    (window, address) =>
      URL.canParse(address) &&
      (origins.has(new URL(address).origin) || mayReach(devices, window, address) || isOwnTunnel(window, address)),
  );
  serve(networkCalls, { netFetch, abortNetFetch });
};
