import type { DeviceBinding } from "../devices/binding.ts";

const CLOUD_HOST_MODEL_NAME = "Tolv Cloud";

/** Whether the device itself runs in the cloud. */
export function isCloudHostDeviceBinding(binding: DeviceBinding): boolean {
  if (binding.device_kind === "cloud_host") return true;
  const model = binding.device_model?.trim() || binding.basic_snapshot?.model_name?.trim();
  return model === CLOUD_HOST_MODEL_NAME;
}
