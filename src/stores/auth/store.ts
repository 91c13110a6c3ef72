import { create } from "zustand";
import { getUserInfoViaAuthProxy, ingestLoginRecord } from "#src/services/account/index.ts";
import {
  SessionBoundaryError,
  signOutSteps,
  type Standing,
  standingNow,
  tokenStorage,
  type UserInfo,
} from "#src/utils/session/index.ts";
import { pause } from "#src/utils/pause.ts";
import { consumeExplicitSignOut, signOut } from "./sign-out.ts";
import { otherWindows } from "./other-windows.ts";
import { followAuthIdentifier } from "./remembered-identifiers.ts";

/** After a first profile that was lost. */
const AGAIN_MS = 2000;
const RARELY_MS = 60_000;

export type LoginMethod = "password" | "email_code" | "sms_code" | "google" | "wechat";

export type AuthState = {
  isLoggedIn: boolean;
  /** The session was found expired, and nobody has signed in since. */
  sessionExpired: boolean;
  /** Null also for a moment after a sign-in. */
  userInfo: UserInfo | null;
  /** Completes a sign-in whose tokens are stored. Without a method it isn't a new one. */
  login: (method?: LoginMethod) => void;
  /** Signs out in all windows. Fails when the sign-in can't be deleted from this computer. */
  logout: (options?: { reload?: boolean }) => Promise<void>;
  markSessionExpired: (reason: string) => void;
  /** Leads to signing in again. */
  acknowledgeSessionExpired: () => void;
  refreshUserInfo: () => Promise<void>;
};

/** Knows of a stored sign-in once `initAuthStore` has run. */
export const useAuthStore = create<AuthState>((set, get) => ({
  isLoggedIn: false,
  sessionExpired: false,
  userInfo: null,

  login(method) {
    set({ isLoggedIn: true, sessionExpired: false, userInfo: tokenStorage.getUserInfo() ?? null });
    void fetchProfile(get);
    if (!method) return;
    consumeExplicitSignOut();
    otherWindows.tell("signed-in");
    ingestLoginRecord({ login_method: method }).catch(ignoreFailure);
  },

  logout: signOut,

  markSessionExpired(reason) {
    const { isLoggedIn, sessionExpired } = get();
    if (!isLoggedIn || sessionExpired) return;
    console.info("[auth] session expired:", reason);
    set({ sessionExpired: true });
  },
  acknowledgeSessionExpired() {
    set({ sessionExpired: false });
    // The same user comes back most of the time: everything but the dead session stays.
    void signOutSteps.run("sealPortableMemory", "account", "window");
  },

  async refreshUserInfo() {
    const standing = standingNow();
    persistUserInfo(await getUserInfoViaAuthProxy(), standing, set);
  },
}));

const ignoreFailure = () => {};

/**
 * It shows once it comes, and every look at the window asks again. But until there is one, the chat doesn't know whose
 * words it keeps, and a message that has been written waits.
 */
async function fetchProfile(get: () => AuthState): Promise<void> {
  const { isOver } = standingNow();
  await get().refreshUserInfo().catch(ignoreFailure);
  // A cloud that is in trouble isn't asked by everybody all the time.
  for (let wait = AGAIN_MS; get().userInfo === null && !get().sessionExpired; wait = Math.min(2 * wait, RARELY_MS)) {
    await pause(wait);
    if (isOver()) return;
    await get().refreshUserInfo().catch(ignoreFailure);
  }
}

/** Stores a profile unless another session has begun since it was asked for. */
export function persistUserInfo(
  info: UserInfo,
  standing: Standing,
  set: (state: Pick<AuthState, "userInfo">) => void,
): void {
  standing.check();
  tokenStorage.setUserInfo(info, standing);
  if (tokenStorage.getUserInfo()?.sub !== info.sub) throw new SessionBoundaryError();
  tokenStorage.setPendingOwnerSub(info.sub, standing);
  followAuthIdentifier(info);
  set({ userInfo: info });
}
