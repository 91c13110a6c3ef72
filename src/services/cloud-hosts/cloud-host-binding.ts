import type { DeviceBinding } from "../devices/binding.ts";

/** Whether the device itself runs in the cloud. */
export const isCloudHostDeviceBinding = ({ device_kind }: DeviceBinding): boolean => device_kind === "cloud_host";
