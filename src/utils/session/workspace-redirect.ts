import { getRegion, type SignInPage, signInPageOf } from "./index.ts";

const inWorkspace = /^\/workspace(?=[/?#]|$)/;

/** The address when it leads into the workspace and nowhere else. It can come from outside. */
export function safeWorkspaceRedirect(target: unknown): string | undefined {
  if (typeof target !== "string" || target.length > 4096 || !inWorkspace.test(target)) return undefined;
  // Dot segments would lead out again.
  const path = target.split(/[?#]/, 1)[0] ?? "";
  return /\/\/|\\|\p{Cc}|\/(\.|%2e){1,2}(\/|$)/iu.test(path) ? undefined : target;
}

/** Where sign-in leads back to. */
export const workspaceRedirectFromLocation = (location: { href: string }): string | undefined =>
  safeWorkspaceRedirect(location.href);

export const signInRouteForWorkspaceRedirect = (_redirect?: string): SignInPage => signInPageOf(getRegion());
