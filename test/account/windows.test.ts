import { expect, test } from "vitest";
import { modulePage } from "../support/module-page.ts";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";

const REFRESH = "/api/vorn/v1/auth/refresh";

async function fourWindows() {
  const home = await homeForTest({ pages: await modulePage("test/account/account-page.ts"), port: 0 });
  const profile = await openProfile();
  const windows = await Promise.all(Array.from({ length: 4 }, () => profile.newPage()));
  for (const window of windows) {
    await window.goto(home.ready.url ?? "");
    await window.waitForFunction(() => "signedIn" in globalThis);
  }
  const { identifier, password } = home.ready.accounts[1] ?? { identifier: "", password: "" };
  await windows[0]?.evaluate(
    async ([identifier, password]) => {
      await signedIn.loginWithAuthProxy(identifier, password);
    },
    [identifier, password] as const,
  );
  const letTokenExpire = async () => {
    await windows[0]?.evaluate(() => {
      const { tokenStorage } = signedIn;
      tokenStorage.setTokens(tokenStorage.getAccessToken() ?? "", tokenStorage.getRefreshToken() ?? "", "", 0);
    });
    // A browser tells its other windows a moment later.
    for (const window of windows) await window.waitForFunction(() => signedIn.tokenStorage.isTokenExpiringSoon());
  };
  const refreshes = () => home.world.journal.entries.filter(({ path }) => path === REFRESH);
  return { home, windows, letTokenExpire, refreshes };
}

test("four windows whose token ends at once make one refresh, and all stay signed in", async () => {
  const { windows, letTokenExpire, refreshes } = await fourWindows();
  for (let round = 1; round <= 5; round++) {
    await letTokenExpire();
    const tokens = await Promise.all(
      windows.map((window) => window.evaluate(() => signedIn.getVornDeviceAccessToken())),
    );
    expect([new Set(tokens).size, refreshes().length]).toEqual([1, round]);
  }
  const devices = await Promise.all(windows.map((window) => window.evaluate(() => signedIn.listBindings())));
  expect(devices.map(({ length }) => length)).toEqual([2, 2, 2, 2]);
  expect(await Promise.all(windows.map((window) => window.evaluate(() => signedIn.expired)))).toEqual([[], [], [], []]);
});

test("a window that closes while it refreshes blocks nobody", async () => {
  const { home, windows, letTokenExpire } = await fourWindows();
  const [closing, other] = windows;
  await letTokenExpire();
  home.clouds.Global.fail(`POST ${REFRESH}`, { hold: "refresh" });
  void closing?.evaluate(() => signedIn.getVornDeviceAccessToken()).catch(() => {});
  await home.world.holds.held("refresh");
  const waiting = other?.evaluate(() => signedIn.getVornDeviceAccessToken());
  await closing?.close();
  expect(await waiting).toBeTruthy();
  home.world.holds.release("refresh");
  expect(await other?.evaluate(async () => (await signedIn.getUserInfoViaAuthProxy()).name)).toBe("Robin Vale");
});
