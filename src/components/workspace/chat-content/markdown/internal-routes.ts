/** The pages of the application that a reply may link to. */
const ROUTES = /^\/workspace\/(?:chat(?:\/[^/]+)?|meetings|store|im|connectors|apps\/[^/]+)$/;
const HERE = "https://app.invalid";

/** The route in its normal form, or nothing for any other address. */
export function internalRouteOf(href: string): string | undefined {
  const url = href.startsWith("/") ? URL.parse(href, HERE) : null;
  return url?.origin === HERE && ROUTES.test(url.pathname) ? url.pathname + url.search : undefined;
}

export function splitInternalRoute(route: string): { pathname: string; search: URLSearchParams } {
  const { pathname, searchParams: search } = new URL(route, HERE);
  return { pathname, search };
}
