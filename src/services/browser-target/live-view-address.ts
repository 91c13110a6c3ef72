/**
 * Where the live picture of a browser session comes from. Only the device itself is asked, and only with the right that
 * it gave out; a picture from elsewhere isn't followed.
 */
export function liveViewAddress(liveUrl: string | undefined, baseUrl: string): string | undefined {
  if (!liveUrl || !URL.canParse(liveUrl, baseUrl)) return undefined;
  const live = new URL(liveUrl, baseUrl);
  const token = live.searchParams.get("view_token");
  if (live.origin !== new URL(baseUrl).origin || !token) return undefined;
  const session = live.searchParams.get("session");
  const query = new URLSearchParams({ view_token: token, ...(session && { session }) });
  const folder = live.pathname.slice(0, live.pathname.lastIndexOf("/") + 1);
  return `${live.protocol === "https:" ? "wss" : "ws"}://${live.host}${folder}websockify?${query.toString()}`;
}
