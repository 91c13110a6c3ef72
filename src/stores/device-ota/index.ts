export { lookForUpgrade } from "./look-for-upgrade.ts";
export { isDeviceOtaConnectionProtected } from "./protection.ts";
export { isFirmwareOtaRuntime, useDeviceOtaStore } from "./store.ts";
