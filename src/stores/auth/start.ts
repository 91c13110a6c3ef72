import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { onReturn } from "#src/services/page/on-return.ts";
import { desktop } from "#src/utils/desktop.ts";
import {
  getRegion,
  session,
  signOutSteps,
  subscribeSessionEpochBoundary,
  tokenStorage,
} from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { otherWindows } from "./other-windows.ts";
import { clearAccountHere, isExplicitSignOut, signOut } from "./sign-out.ts";
import { useAuthStore } from "./store.ts";
import { keepHostInformed } from "./tell-host.ts";

signOutSteps.fill("showSignedOut", () =>
  useAuthStore.setState({ isLoggedIn: false, sessionExpired: false, userInfo: null }),
);

signOutSteps.fill("closeDetachedChats", () => {
  const { window, previewWindow } = desktop() ?? {};
  window?.closeDetachedChats?.();
  previewWindow?.closeAll?.();
});

/** Finds the stored sign-in and keeps this window's view of the account true. The result ends that. */
export function initAuthStore(): () => void {
  const life = new Scope();
  // Before all others who hear of a change, for they may begin something with the next account.
  const tellHost = keepHostInformed(life);
  const { login, markSessionExpired, refreshUserInfo } = useAuthStore.getState();
  const refresh = () => {
    const { isLoggedIn, sessionExpired } = useAuthStore.getState();
    if (!document.hidden && isLoggedIn && !sessionExpired) refreshUserInfo().catch(() => {});
  };

  life.add(session.onExpired(markSessionExpired));
  life.add(
    otherWindows.hear((event, isLate) => {
      if (event === "signs-out") {
        const isWanted = !isLate && desktop()?.window?.role === "main";
        if (isWanted) signOut().catch((error: unknown) => console.error("[auth] the sign-out failed:", error));
        return;
      }
      if (event === "signed-out") {
        // The other window has cleared what all share. By now it may hold the next sign-in, and what was written since.
        if (!isLate) void clearAccountHere();
      } else if (useAuthStore.getState().isLoggedIn) return;
      void signOutSteps.run("reload");
    }),
  );
  /** Of the cloud that knows who is signed in here. The same account may exist in both. */
  let region = getRegion();
  life.add(
    subscribeSessionEpochBoundary(() => {
      // Whoever found the session ended may keep that to itself, as work in the background does. This asks aloud.
      if (!tokenStorage.hasSession()) return refresh();
      const { isLoggedIn, userInfo } = useAuthStore.getState();
      const isSameCloud = getRegion() === region;
      region = getRegion();
      if (!isLoggedIn) return;
      // The same user goes on where they were; nobody else sees any of it.
      if (isSameCloud && userInfo?.sub === tokenStorage.getUserSub()) useAuthStore.setState({ sessionExpired: false });
      else void signOutSteps.run("reload");
    }),
  );
  // A new name or picture shows in all windows at once.
  listen(life, window, "storage", ({ key }) => {
    const userInfo = key === STORAGE_KEYS.authScopedIdentity ? tokenStorage.getUserInfo() : undefined;
    if (userInfo && userInfo.sub === useAuthStore.getState().userInfo?.sub) useAuthStore.setState({ userInfo });
  });
  life.add(onReturn(refresh));
  listen(life, window, "online", refresh);

  tokenStorage.recogniseAccount();
  tellHost();
  if (tokenStorage.hasSession()) login();
  return () => life.end();
}

/**
 * For a page that starts: ends a sign-out that was cut off, before anything of the account shows. All who take part have to
 * be there by then.
 */
export async function finishSignOut(bringAll: () => Promise<void>): Promise<void> {
  const sub = isExplicitSignOut() ? undefined : desktop()?.accountSession?.cutOff?.();
  if (!sub) return;
  await bringAll();
  // Its texts are found by its name, which may have gone already.
  useAuthStore.setState({ userInfo: { sub, preferred_username: "", name: "", nickname: "", email: "" } });
  await signOut({ reload: false }).catch((error: unknown) => console.error("[auth] the sign-out isn't whole:", error));
  await signOutSteps.run("reload");
  await new Promise(() => {});
}
