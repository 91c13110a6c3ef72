import { CLOUD_PROXY_PREFIXES, type CloudAddresses } from "#shared/cloud-addresses.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { desktop } from "../desktop.ts";
import { getRegion } from "./region.ts";

/** Undefined when the application has no cloud for the region; the sign-in page then says so. */
export function cloudOf(region: Region = getRegion()): CloudAddresses | undefined {
  const bridge = desktop();
  if (bridge) return bridge.clouds?.[region];
  // A plain browser reaches the cloud below the address that its pages came from.
  const base = location.origin + CLOUD_PROXY_PREFIXES[region];
  return { gateway: base, api: base, ai: base, connectivity: base };
}

export class CloudMissingError extends Error {
  override readonly name = "CloudMissingError";

  constructor() {
    super("No cloud is set for this region");
  }
}

function requiredCloud(region?: Region): CloudAddresses {
  const cloud = cloudOf(region);
  if (!cloud) throw new CloudMissingError();
  return cloud;
}

/** The gateway of sign-in, account and devices. */
export const regionIdentityGatewayUrl = (region?: Region): string => requiredCloud(region).gateway;
/** The services below "/agent/v1/api/" and "/v1/api/". */
export const resolveCloudBaseForRequest = (region?: Region): string => requiredCloud(region).api;
/** The AI services. */
export const resolveCloudBaseForQcap = (): string | undefined => cloudOf()?.ai;
