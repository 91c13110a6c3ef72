import type { IncomingMessage } from "node:http";

/** These lead to this computer, whatever a name server says. */
const OWN_NAME = /^(localhost|[\w.-]+\.localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?$/i;

/**
 * Any web page can send requests to this computer, and a name of its own can lead here, too. Only pages of the home itself
 * may use it. A program that isn't a browser names no page.
 */
export function isOwnPage({ headers }: IncomingMessage, pages: ReadonlySet<string>): boolean {
  const { host, origin } = headers;
  if (host !== undefined && !OWN_NAME.test(host)) return false;
  return origin === undefined || origin === `http://${host}` || pages.has(origin);
}
