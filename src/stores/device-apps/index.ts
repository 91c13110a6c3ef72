export { findLiveApp, madeAtOf } from "./app-instances.ts";
export { patchNasApp, reloadNasApps, titleOf, useAppsOf, useNasAppCatalog, type AppCatalog } from "./catalog.ts";
export { startAppGatewaySync } from "./gateway-sync.ts";
export { useKeptApps, type KeptApp } from "./kept-apps.ts";
