import { create } from "zustand";
import type { UserInfo } from "#src/utils/session/index.ts";

export type AuthState = {
  isLoggedIn: boolean;
  /** The session was found expired, and nobody has signed in since. */
  sessionExpired: boolean;
  userInfo: UserInfo | null;
};

/** Nobody can sign in yet. */
export const useAuthStore = create<AuthState>(() => ({
  isLoggedIn: false,
  sessionExpired: false,
  userInfo: null,
}));

/** True once after the user signed out on purpose. */
export const consumeExplicitSignOut = (): boolean => false;
