import { create } from "zustand";
import { getUserInfoViaAuthProxy, ingestLoginRecord } from "#src/services/account/index.ts";
import {
  getSessionEpoch,
  requireSameSession,
  SessionBoundaryError,
  signOutSteps,
  tokenStorage,
  type SessionEpoch,
  type UserInfo,
} from "#src/utils/session/index.ts";
import { consumeExplicitSignOut, signOut } from "./sign-out.ts";
import { otherWindows } from "./other-windows.ts";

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
    // Nothing waits for the profile: it shows once it comes, and every look at the window asks again.
    get().refreshUserInfo().catch(ignoreFailure);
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
    void signOutSteps.run("account", "window");
  },

  async refreshUserInfo() {
    const epoch = getSessionEpoch();
    persistUserInfo(await getUserInfoViaAuthProxy(), epoch, set);
  },
}));

const ignoreFailure = () => {};

/** Stores a profile that was fetched under `epoch`, unless another session began meanwhile. */
export function persistUserInfo(
  info: UserInfo,
  epoch: SessionEpoch,
  set: (state: Pick<AuthState, "userInfo">) => void,
): void {
  requireSameSession(epoch);
  tokenStorage.setUserInfo(info, epoch);
  if (tokenStorage.getUserInfo()?.sub !== info.sub) throw new SessionBoundaryError();
  tokenStorage.setPendingOwnerSub(info.sub, epoch);
  set({ userInfo: info });
}
