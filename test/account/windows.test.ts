import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type { Home } from "#sim/home.ts";
import { modulePage } from "../support/pages.ts";
import { places } from "../support/places.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { startApplicationHere } from "../support/application-here.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const REFRESH = "/api/vorn/v1/auth/refresh";
const ACCOUNT_PAGE = "test/account/account-page.ts";
const accountPage = () => modulePage(ACCOUNT_PAGE);

async function signIn(page: Page, home: Home) {
  const { identifier, password } = home.ready.accounts.find(({ region }) => region === "Global") ?? {};
  await page.waitForFunction(() => "signedIn" in globalThis);
  await page.evaluate(
    async ([identifier = "", password = ""]) => {
      await signedIn.loginWithAuthProxy(identifier, password);
    },
    [identifier, password] as const,
  );
}

async function fourWindows(place: keyof typeof places) {
  const { home, open } = await places[place](ACCOUNT_PAGE);
  const windows = [await open(), await open(), await open(), await open()] as const;
  await signIn(windows[0], home);
  const inEach = <T>(run: () => T) => Promise.all(windows.map((window) => window.evaluate(run)));
  const letTokenEnd = async () => {
    await windows[0].evaluate(() => {
      const { tokenStorage } = signedIn;
      tokenStorage.setTokens(tokenStorage.getAccessToken() ?? "", tokenStorage.getRefreshToken() ?? "", "", 0);
    });
    // A browser tells its other windows a moment later.
    for (const window of windows) await window.waitForFunction(() => signedIn.tokenStorage.isTokenExpiringSoon());
  };
  return { home, windows, inEach, letTokenEnd };
}

test.each(["a plain browser", "the desktop application"] as const)(
  "in %s four windows whose token ends at once make one refresh, and one that closes meanwhile blocks nobody",
  async (place) => {
    const { home, windows, inEach, letTokenEnd } = await fourWindows(place);
    const { journal, holds } = home.world;
    for (let round = 1; round <= 5; round++) {
      await letTokenEnd();
      const tokens = await inEach(() => signedIn.getVornDeviceAccessToken());
      const refreshes = journal.entries.filter(({ path }) => path === REFRESH);
      expect([new Set(tokens).size, refreshes.length]).toEqual([1, round]);
    }
    expect(await inEach(async () => (await signedIn.listBindings()).length)).toEqual([2, 2, 2, 2]);

    const [closing, other] = windows;
    await letTokenEnd();
    home.clouds.Global.fail(`POST ${REFRESH}`, { hold: "refresh" });
    void closing.evaluate(() => signedIn.getVornDeviceAccessToken()).catch(() => {});
    await holds.held("refresh");
    const waiting = other.evaluate(() => signedIn.getVornDeviceAccessToken());
    await closing.close();
    expect(await waiting).toBeTruthy();
    holds.release("refresh");
    expect(await other.evaluate(async () => (await signedIn.getUserInfoViaAuthProxy()).name)).toBe("Robin Vale");
    expect(await other.evaluate(() => signedIn.expired)).toEqual([]);
  },
);

test("a window that is closed while it refreshes goes as soon as its new tokens are safe", async () => {
  const home = await homeForTest();
  const application = await startApplicationHere(temporaryFolder(), accountPage(), home.settings);
  onTestFinished(() => application.end());
  const [closing, other] = [await application.open(), await application.open()];
  await signIn(closing.page, home);
  home.clouds.Global.fail(`POST ${REFRESH}`, { hold: "refresh" });
  void closing.page.evaluate(() => signedIn.refreshTokenViaAuthProxy()).catch(() => {});
  await home.world.holds.held("refresh");
  expect(await closing.window.close()).toBe(false);
  const closed = new Promise<void>((resolve) => closing.window.on("closed", () => resolve()));
  home.world.holds.release("refresh");
  await closed;
  expect(await other.page.evaluate(async () => (await signedIn.refreshTokenViaAuthProxy())?.expires_in)).toBe(3600);
});

test("a sign-in outlives a restart and never lies on the disk as plain text", async () => {
  const [home, folder, pages] = [await homeForTest(), temporaryFolder(), accountPage()];
  const run = async <T>(inPage: (page: Page) => Promise<T>) => {
    const application = await startApplicationHere(folder, pages, home.settings);
    const { page } = await application.open();
    await page.waitForFunction(() => "signedIn" in globalThis);
    const result = await inPage(page);
    await application.end();
    return { result, log: application.log.join("\n") };
  };
  const first = await run(async (page) => {
    await signIn(page, home);
    await page.evaluate(() => localStorage.setItem("draft", "unsent"));
    return page.evaluate(() => [signedIn.tokenStorage.getAccessToken(), signedIn.tokenStorage.getRefreshToken()]);
  });
  const secrets = [...first.result, "tolv-demo-1"].map((secret) => secret ?? "none");
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = await Promise.all(
    entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => readFile(join(parentPath, name), "latin1")),
  );
  const isStored = (text: string) => files.some((content) => content.includes(text));
  const addresses = home.world.journal.entries.map(({ path, query }) => `${path}?${query}`).join("\n");
  const isTold = (text: string) => `${first.log}${addresses}`.includes(text);
  expect([isStored("unsent"), secrets.filter(isStored), secrets.filter(isTold)]).toEqual([true, [], []]);

  const second = await run((page) => page.evaluate(async () => (await signedIn.getUserInfoViaAuthProxy()).name));
  expect(second.result).toBe("Robin Vale");

  await writeFile(join(folder, "credentials.key"), "lost");
  const third = await run((page) =>
    page.evaluate(() => [signedIn.tokenStorage.hasSession(), localStorage.getItem("draft")]),
  );
  expect([third.result, third.log]).toEqual([[false, "unsent"], expect.stringContaining("failed to decrypt")]);
});
