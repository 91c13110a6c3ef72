import type { Shell, ShellWindow } from "#platform/shell.ts";
import { DEVICE_MEDIA_SCHEME, SCHEMES_PATH } from "#shared/own-schemes.ts";

type Answers = (request: Request, from: ShellWindow) => Promise<Response>;

/**
 * Answers addresses of our own schemes. The shell knows no schemes beside the browser's, so each is served below the
 * pages' origin; there it is secure, streams, and can be fetched and played like any other address.
 */
export function registerPrivilegedSchemes(
  shell: Pick<Shell, "serve">,
  windowOf: (mediaKey: string) => ShellWindow | undefined,
  schemes: Readonly<Record<typeof DEVICE_MEDIA_SCHEME, Answers>>,
): () => void {
  const ends = Object.entries(schemes).map(([scheme, answer]) => {
    const served = `${SCHEMES_PATH}/${scheme}`;
    return shell.serve(served, async (request) => {
      const { pathname, search } = new URL(request.url);
      const [key = "", ...path] = pathname.slice(served.length + 1).split("/");
      const window = windowOf(key);
      if (!window) return new Response(null, { status: 403 });
      const response = await answer(new Request(`${scheme}://${path.join("/")}${search}`, request), window);
      // What comes from elsewhere must not become a document of the pages' own origin, with scripts that reach the host.
      response.headers.set("content-security-policy", "sandbox");
      return response;
    });
  });
  return () => {
    for (const end of ends) end();
  };
}
