import { readTracking, TRACKING_MARK, type TrackingGateway } from "#shared/cloud-addresses.ts";
import { readJson } from "#shared/readers.ts";
import { trimEnd } from "#shared/trim-end.ts";
import { desktop } from "#src/utils/desktop.ts";
import { servedSetting } from "#src/utils/served-setting.ts";

type CloudDirectConfig = {
  endpoint: string;
  appId: string;
  platform: string;
  platformKey: string;
  publicKeyPem: string;
  enabled: boolean;
};

/** The gateway that takes events of users who have no device yet. Only a build for the real cloud has one. */
export function getCloudDirectConfig(): CloudDirectConfig {
  const set: Partial<TrackingGateway> =
    (desktop() ? desktop()?.clouds?.tracking : readJson(servedSetting(TRACKING_MARK) ?? "", readTracking)) ?? {};
  const { gateway = "", key = "", publicKey = "", appId, platform } = set;
  return {
    endpoint: `${trimEnd(gateway, "/")}/api/v1/tracking/secure/event`,
    appId: appId || "lcv_gxb_174",
    platform: platform || "web",
    platformKey: key,
    publicKeyPem: publicKey,
    enabled: Boolean(gateway && publicKey),
  };
}
