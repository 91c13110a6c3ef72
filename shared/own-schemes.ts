/** Below this path of the pages' own origin the host answers addresses whose scheme only this application knows. */
export const SCHEMES_PATH = "/@scheme";

/** Media of a device, named by its serial number: "morvane-device-media://mvt1/api/v1/file/view?path=…". */
export const DEVICE_MEDIA_SCHEME = "morvane-device-media";

/** What can be asked of a device by such an address: a file, and the playlist of a film. */
export const DEVICE_MEDIA_PATHS: readonly string[] = ["/api/v1/file/view", "/api/v1/file/play/hls"];

/**
 * Where the host really answers an address of our own scheme; other addresses stay as they are. Whatever plays or
 * fetches a media address passes it through here first, with the key of its window.
 */
export function servedAddress(address: string, mediaKey: string): string {
  const start = `${DEVICE_MEDIA_SCHEME}://`;
  return address.startsWith(start)
    ? `${SCHEMES_PATH}/${DEVICE_MEDIA_SCHEME}/${mediaKey}/${address.slice(start.length)}`
    : address;
}
