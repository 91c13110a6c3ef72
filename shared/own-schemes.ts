/** Below this path of the pages' own origin the host answers addresses whose scheme only this application knows. */
export const SCHEMES_PATH = "/@scheme";

/**
 * Turns "scheme://host/path" into the address at which the host really answers it. Whatever plays or fetches such an
 * address passes it through here first; other addresses stay as they are.
 */
export function servedAddress(address: string, ownSchemes: readonly string[] = [DEVICE_MEDIA_SCHEME]): string {
  const [, scheme = "", rest = ""] = /^([a-z][a-z0-9.+-]*):\/\/(.*)$/is.exec(address) ?? [];
  return ownSchemes.includes(scheme) ? `${SCHEMES_PATH}/${scheme}/${rest}` : address;
}

/** Media of a device, named by its serial number: "morvane-device-media://mvt1/api/v1/file/view?path=…". */
export const DEVICE_MEDIA_SCHEME = "morvane-device-media";

/** What can be asked of a device by such an address: a file, and the playlist of a film. */
export const DEVICE_MEDIA_PATHS: readonly string[] = ["/api/v1/file/view", "/api/v1/file/play/hls"];
