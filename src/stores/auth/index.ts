import { create } from "zustand";

export type AuthState = {
  isLoggedIn: boolean;
  /** The session was found expired, and nobody has signed in since. */
  sessionExpired: boolean;
};

/** Nobody can sign in yet. */
export const useAuthStore = create<AuthState>(() => ({ isLoggedIn: false, sessionExpired: false }));

/** True once after the user signed out on purpose. */
export const consumeExplicitSignOut = (): boolean => false;
