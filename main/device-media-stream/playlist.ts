const PLAYLIST_PATH = "/api/v1/file/play/hls";
const PLAYLIST = /^(application|audio)\/(vnd\.apple\.|x-)?mpegurl/i;
export const LONGEST_PLAYLIST = 4 * 1024 * 1024;

/** One that the device has made for a film. Those among the user's own files stay as they are. */
export const isPlaylist = (path: string, contentType: string | undefined): boolean =>
  path === PLAYLIST_PATH && PLAYLIST.test(contentType ?? "");

/**
 * Writes addresses that begin at the device's root relative to the playlist: the page gets it below a path of its own
 * origin, where that root is another one.
 */
export function withRelativeAddresses(playlist: string, path: string): string {
  const toRoot = "../".repeat(path.split("/").length - 2);
  return playlist.replace(/^\/(?!\/)/gm, toRoot).replace(/(\bURI=")\/(?!\/)/g, `$1${toRoot}`);
}
