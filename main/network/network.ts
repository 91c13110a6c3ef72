import { networkCalls } from "#shared/bridge/network-calls.ts";
import { cloudAddresses } from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import type { Feature } from "../host.ts";
import { NetFetch } from "./net-fetch.ts";

export const network: Feature = ({ serve, settings }) => {
  const gateways = REGIONS.flatMap((region) => cloudAddresses(settings, region)?.gateway ?? []);
  const origins = new Set(gateways.map((gateway) => new URL(gateway).origin));
  const { netFetch, abortNetFetch } = new NetFetch((_, address) => origins.has(URL.parse(address)?.origin ?? ""));
  serve(networkCalls, { netFetch, abortNetFetch });
};
