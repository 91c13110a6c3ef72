import type { WindowRole } from "#shared/bridge/kinds.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { useAuthStore, consumeExplicitSignOut } from "#src/stores/auth/index.ts";
import { pickPostLoginRoute, type PostLoginRoute } from "#src/services/devices/index.ts";
import { remembersDevice } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { getRegion, SessionBoundaryError, sessionKey } from "#src/utils/session/index.ts";

/** What the guards know of the account and of this window. */
export type EntryServices = {
  isLoggedIn: () => boolean;
  isSessionExpired: () => boolean;
  /** Names the account's session in its region. */
  session: () => string;
  region: () => Region;
  postLoginRoute: () => Promise<{ to: PostLoginRoute }>;
  consumeExplicitSignOut: () => boolean;
  windowRole: () => WindowRole | undefined;
};

export const entryServices: EntryServices = {
  isLoggedIn: () => useAuthStore.getState().isLoggedIn,
  isSessionExpired: () => useAuthStore.getState().sessionExpired,
  session: sessionKey,
  region: getRegion,
  // Should the device have left the account meanwhile, its pages make way as soon as the cloud has said so.
  postLoginRoute: () => (remembersDevice() ? Promise.resolve({ to: "/workspace/chat" }) : pickPostLoginRoute()),
  consumeExplicitSignOut,
  windowRole: () => desktop()?.window?.role,
};

export type EntryDecision =
  | { signedIn: false }
  | {
      signedIn: true;
      to: PostLoginRoute;
      /** It was made for the same account and region that asked, so the address may stay. */
      keepDestination: boolean;
    };

/** Account or region changed twice while the decision was being made. */
export class EntryAccessInterrupted extends Error {
  override name = "EntryAccessInterrupted";
}

/**
 * Asks where the user may go. `apply` gets the decision under the very session that it was made for; it isn't called
 * when the navigation was given up.
 */
export async function resolveEntryAccess<Result>(
  signal: AbortSignal,
  apply: (decision: EntryDecision) => Result,
  services: EntryServices = entryServices,
): Promise<Result | undefined> {
  const initial = services.session();
  for (let attempt = 1; attempt <= 2; attempt++) {
    const asked = services.session();
    const answer = await services.postLoginRoute().catch((error: unknown) => ({ error }));
    if (signal.aborted) return undefined;
    const isCutOff = asked !== services.session();
    if ("error" in answer && !isCutOff && !(answer.error instanceof SessionBoundaryError)) throw answer.error;
    if (!services.isLoggedIn()) return apply({ signedIn: false });
    if ("to" in answer && !isCutOff)
      return apply({ signedIn: true, to: answer.to, keepDestination: asked === initial });
  }
  throw new EntryAccessInterrupted();
}
