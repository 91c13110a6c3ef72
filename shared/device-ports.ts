/** Where a device answers its API and the chat's socket. */
export const DEVICE_API_PORT = 9090;
/** The service of a device that installs its firmware; it stands beside the API, on a port of its own. */
export const FIRMWARE_PORT = 18_828;
export const FIRMWARE_PREFIX = "/morvane/ota/v1";

/** The firmware service of the device whose API answers at `baseUrl`. */
export function buildOtaBaseUrl(baseUrl: string): string {
  const url = new URL(baseUrl);
  url.port = String(FIRMWARE_PORT);
  return url.origin + FIRMWARE_PREFIX;
}
