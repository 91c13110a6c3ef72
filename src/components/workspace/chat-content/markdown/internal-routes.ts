/** The pages of the application that a reply may link to. */
const ROUTES = /^\/workspace\/(?:chat(?:\/[^/]+)?|meetings|store|im|connectors|apps\/[^/]+)$/;
const HERE = "https://app.invalid";

/** Where a reply stands. */
type Place = { agentId?: string | undefined; conversationId?: string | undefined };

/**
 * The route in its normal form, or nothing for any other address. A reply asks for its own chat alone: what the user sets
 * up at home by its link is open to the chat that the address names. Nor does it say where "Back" leads.
 */
export function internalRouteOf(href: string, { agentId, conversationId }: Place = {}): string | undefined {
  const url = href.startsWith("/") ? URL.parse(href, HERE) : null;
  if (url?.origin !== HERE || !ROUTES.test(url.pathname)) return undefined;
  const own = { hardwareSetupAgentId: agentId, hardwareSetupSessionId: conversationId, from: undefined };
  for (const [name, value] of Object.entries(own))
    if (url.searchParams.getAll(name).some((named) => named !== value)) url.searchParams.delete(name);
  return url.pathname + url.search;
}

export function splitInternalRoute(route: string): { pathname: string; search: URLSearchParams } {
  const { pathname, searchParams: search } = new URL(route, HERE);
  return { pathname, search };
}
