export { httpFetch as cloudFetch } from "#src/utils/qcap/index.ts";
export type { DeviceBasicSnapshot, DeviceBinding, DeviceRuntimeSnapshot } from "./binding.ts";
export {
  bindDeviceToCloudWithToken,
  deleteExactDeviceBinding,
  getDeviceTunnelAddress,
  listBindings,
  mintDeviceTunnelGrant,
  readVornEnvelopeError,
  type DeviceTunnelGrant,
} from "./bindings.ts";
export {
  captureDeviceNameCache,
  saveDeviceNameCache,
  withCachedDeviceName,
  type DeviceNameCacheRead,
} from "./name-cache.ts";
export { mergeOwnedCloudHostRecords } from "./owned-cloud-hosts.ts";
export { pickPostLoginRoute, type PostLoginRoute } from "./post-login-route.ts";
