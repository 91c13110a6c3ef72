import type { IncomingMessage } from "node:http";

/** These lead to this computer, whatever a name server says; nobody can own a name below ".example". */
const OWN_NAME = /^(localhost|host-\d+-\d+\.sim-cloud\.example|[\w.-]+\.localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?$/i;

/** Pages of the application and of the apps within it. */
const OWN_PAGE = /^http:\/\/[\w-]+(\.[\w-]+|--app)\.localhost(:\d+)?$/i;

/** A test may run in a page itself. */
const { location } = globalThis as { location?: { origin: string } };

/** The origins of other pages that may use the simulated homes of this process. */
export const ownPages = new Set(location ? [location.origin] : []);

/**
 * Any web page can send requests to this computer, and a name of its own can lead here, too. Only pages of the home itself
 * may use it. A program that isn't a browser names no page.
 */
export function isOwnPage({ headers: { host, origin } }: IncomingMessage): boolean {
  if (host !== undefined && !OWN_NAME.test(host)) return false;
  return origin === undefined || origin === `http://${host}` || OWN_PAGE.test(origin) || ownPages.has(origin);
}
