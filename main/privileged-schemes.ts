import type { Serves, Shell } from "#platform/shell.ts";
import { DEVICE_MEDIA_SCHEME, SCHEMES_PATH } from "#shared/own-schemes.ts";

/**
 * Answers addresses of our own schemes. The shell knows no schemes beside the browser's, so each is served below the
 * pages' origin; there it is secure, streams, and can be fetched and played like any other address.
 */
export function registerPrivilegedSchemes(
  shell: Pick<Shell, "serve">,
  schemes: Readonly<Record<typeof DEVICE_MEDIA_SCHEME, Serves>>,
): () => void {
  const ends = Object.entries(schemes).map(([scheme, answer]) => {
    const served = `${SCHEMES_PATH}/${scheme}`;
    return shell.serve(served, async (request, from) => {
      const { pathname, search } = new URL(request.url);
      const asked = new Request(`${scheme}://${pathname.slice(served.length + 1)}${search}`, request);
      const response = await answer(asked, from);
      // What comes from elsewhere must not become a document of the pages' own origin, with scripts that reach the host.
      response.headers.set("content-security-policy", "sandbox");
      return response;
    });
  });
  return () => {
    for (const end of ends) end();
  };
}
