import type { WindowRole } from "#shared/bridge/kinds.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { sameStanding } from "#shared/while-standing.ts";
import { useAuthStore, consumeExplicitSignOut } from "#src/stores/auth/index.ts";
import { pickPostLoginRoute, type PostLoginRoute } from "#src/services/devices/index.ts";
import { remembersDevice } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { getRegion, getSessionEpoch, SessionBoundaryError } from "#src/utils/session/index.ts";

/** What the guards know of the account and of this window. */
export type EntryServices = {
  isLoggedIn: () => boolean;
  isSessionExpired: () => boolean;
  sessionEpoch: () => string;
  region: () => Region;
  postLoginRoute: () => Promise<{ to: PostLoginRoute }>;
  consumeExplicitSignOut: () => boolean;
  windowRole: () => WindowRole | undefined;
};

export const entryServices: EntryServices = {
  isLoggedIn: () => useAuthStore.getState().isLoggedIn,
  isSessionExpired: () => useAuthStore.getState().sessionExpired,
  sessionEpoch: getSessionEpoch,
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
  const standing = () => ({ epoch: services.sessionEpoch(), region: services.region() });
  const initial = standing();
  for (let attempt = 1; attempt <= 2; attempt++) {
    const asked = standing();
    const answer = await services.postLoginRoute().catch((error: unknown) => ({ error }));
    if (signal.aborted) return undefined;
    const isCutOff = !sameStanding(asked, standing());
    if ("error" in answer && !isCutOff && !(answer.error instanceof SessionBoundaryError)) throw answer.error;
    if (!services.isLoggedIn()) return apply({ signedIn: false });
    if ("to" in answer && !isCutOff)
      return apply({ signedIn: true, to: answer.to, keepDestination: sameStanding(asked, initial) });
  }
  throw new EntryAccessInterrupted();
}
