export { httpFetch as cloudFetch } from "#src/utils/qcap/index.ts";
export {
  clearAllRecentLanEndpoints,
  clearManualHint,
  forgetRecentLanEndpoint,
  getManualHint,
  getMostRecentLanEndpoint,
  getRecentLanEndpoint,
  type LanEndpoint,
  type ManualHint,
  rememberRecentLanEndpoint,
  setManualHint,
} from "./addresses.ts";
export { requestDeviceTokenFromLanNas } from "./bind-token.ts";
export {
  bindingOf,
  deviceBindingName,
  tellingDeviceName,
  keptBinding,
  type DeviceBasicSnapshot,
  type DeviceBinding,
  type DeviceRuntimeSnapshot,
} from "./binding.ts";
export {
  bindDeviceToCloudWithToken,
  deleteExactDeviceBinding,
  getDeviceTunnelAddress,
  listBindings,
  mintDeviceTunnelGrant,
  nextBindings,
  readVornEnvelopeError,
  type DeviceTunnelGrant,
} from "./bindings.ts";
export {
  captureDeviceNameCache,
  forgetDeviceName,
  saveDeviceNameCache,
  withCachedDeviceName,
  type DeviceNameCacheRead,
} from "./name-cache.ts";
export { mergeOwnedCloudHostRecords } from "./owned-cloud-hosts.ts";
export { needsApplication } from "./needs-application.ts";
export { keptByDevice } from "./kept-by-device.ts";
export {
  clearAllCachedPeerIds,
  clearCachedPeerId,
  fetchPeerIdBySn,
  fetchPeerIdBySnOnce,
  getCachedPeerId,
  purgeCachedPeerIdsExcept,
  setCachedPeerId,
} from "./peer-ids.ts";
export { pickPostLoginRoute, type PostLoginRoute } from "./post-login-route.ts";
