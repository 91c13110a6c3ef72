import { desktop } from "#src/utils/desktop.ts";
import { isCloudHostDeviceBinding } from "../cloud-hosts/cloud-host-binding.ts";
import { getManualHint, getRecentLanEndpoint } from "./addresses.ts";
import type { DeviceBinding } from "./binding.ts";

/** Whether a page in a browser knows no address of the device that it could ask. The application has other ways. */
export const needsApplication = (device: DeviceBinding): boolean =>
  !desktop() &&
  !device.lan_ip &&
  !device.cloud_host &&
  // One whose rent has ended has no address anywhere.
  !isCloudHostDeviceBinding(device) &&
  !getManualHint(device.device_sn) &&
  !getRecentLanEndpoint(device.device_sn);
