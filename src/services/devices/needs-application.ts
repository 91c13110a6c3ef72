import { desktop } from "#src/utils/desktop.ts";
import { getManualHint, getRecentLanEndpoint } from "./addresses.ts";
import type { DeviceBinding } from "./binding.ts";

/** Whether a page in a browser knows no address of the device that it could ask. The application has other ways. */
export const needsApplication = ({ device_sn: sn, lan_ip, cloud_host, device_kind }: DeviceBinding): boolean =>
  !desktop() &&
  !lan_ip &&
  !cloud_host &&
  device_kind !== "cloud_host" &&
  !getManualHint(sn) &&
  !getRecentLanEndpoint(sn);
