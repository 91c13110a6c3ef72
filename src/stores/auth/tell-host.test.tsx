import { expect, onTestFinished, test } from "vitest";
import { persistVornAuthBundle } from "#src/services/account/index.ts";
import { signOutSteps, tokenStorage } from "#src/utils/session/index.ts";
import { hostForTest } from "#test/support/host.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { initAuthStore, useAuthStore } from "./index.ts";

test("the host knows whose session it is after a start, a sign-in, a change of account and a sign-out", async () => {
  localStorage.clear();
  const home = await homeForTest();
  const { host, open } = hostForTest({ settings: home.settings });
  globalThis.desktop = await open();
  let end = () => {};
  onTestFinished(signOutSteps.fill("reload", () => {}));
  onTestFinished(() => {
    end();
    tokenStorage.clear();
    useAuthStore.setState({ isLoggedIn: false, sessionExpired: false, userInfo: null });
    globalThis.desktop = undefined;
    localStorage.clear();
  });
  const { account } = host;
  const signIn = (name: string) => persistVornAuthBundle(home.clouds.Global.signIn(name), true);
  const owner = () => account.currentDesktopNotificationSession()?.ownerId;

  end = initAuthStore();
  expect(account.session.state).toBe("signed-out");
  signIn("demo@example.com");
  const first = owner();
  expect(first).toBe(tokenStorage.getUserSub());
  const work = account.captureDesktopAccountScope();
  end();
  end = initAuthStore();
  expect(work?.isCurrent()).toBe(true);

  const seen: unknown[] = [];
  work?.subscribe(() => seen.push(owner()));
  signIn("slider@example.com");
  expect(seen).toEqual([tokenStorage.getUserSub()]);
  expect(seen).not.toEqual([first]);

  // A browser that lost the page's storage counts its sessions from the beginning.
  const before = account.currentDesktopNotificationSession()?.sessionEpoch ?? 0;
  end();
  localStorage.clear();
  end = initAuthStore();
  expect(account.session).toMatchObject({ sessionEpoch: before + 1 });
  tokenStorage.clear();
  expect(account.session).toEqual({ state: "signed-out", sessionEpoch: before + 2 });
});
