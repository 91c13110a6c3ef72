// Becomes the page object `desktop`; filled by the tables in shared/bridge.
export const bridgeVersion = 1;
