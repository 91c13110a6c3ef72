import { readdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { hostForTest } from "#test/support/host.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { openExternalAuthorization } from "./open-authorization.ts";
import { authorizationRejectionLogPath, rejectionLog } from "./rejection-log.ts";

const allowed = "https://discord.com/oauth2/authorize?client_id=1";
const launch = {
  version: 1,
  adapter: "external_browser",
  strategy: "standard_oauth",
  fallback_url: "https://a.example/?b=1",
};
const callback = (at: number) => `morvanedesktop://connectors/callback?state=${"0".repeat(15)}${at}&status=active`;

function quiet(): void {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warned.mockRestore());
}

test("the main window opens what has a rule; refusals of page and host are noted without their values", async () => {
  quiet();
  const { host, desktopOf, open, asked, folder, logged } = hostForTest();
  const page = await desktopOf(host.main.open());
  expect(await page.openAuthorizationUrl?.(allowed)).toBe(true);
  expect(await page.startConnectorAuthorization?.(launch)).toEqual({ opened: true, target: "browser" });
  for (const refused of ["https://evil.example/p?token=s3cr3t", "javascript:s3cr3t", 5]) {
    expect(await page.openAuthorizationUrl?.(refused)).toBe(false);
  }
  expect(await page.startConnectorAuthorization?.({ ...launch, fallback_url: "http://a.example/" })).toEqual({
    opened: false,
    target: "browser",
  });
  const seen = { rawValue: "https://b.example/?x=s3cr3t", host: "b.example", allowedOrigins: ["https://a.example"] };
  page.authorizationUrlRejected?.({ ...seen, referenceId: "auth-url-1-a" });
  page.authorizationUrlRejected?.({ ...seen, referenceId: "s3cr3t" });
  // Neither another window of that kind nor a detached chat opens anything.
  expect(await (await open("main")).openAuthorizationUrl?.(allowed)).toBe(false);
  expect(await (await open("main")).startConnectorAuthorization?.(launch)).toMatchObject({ opened: false });
  const chat = await open("detached-chat");
  expect([chat.openAuthorizationUrl, chat.startConnectorAuthorization, chat.connectorWebSession]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);

  const opened = asked.filter(({ what }) => what === "open outside").map(({ value }) => value);
  expect(opened).toEqual([allowed, launch.fallback_url]);
  const written = readFileSync(authorizationRejectionLogPath(folder), "utf8");
  const lines = written
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line) as Record<string, unknown>);
  expect(lines.map(({ source, host, redactedUrl }) => [source, host, redactedUrl])).toEqual([
    ["main", "evil.example", "https://evil.example/p?token=<redacted>"],
    ["main", null, "javascript:<redacted>"],
    ["main", null, "<unparseable, 8 chars>"],
    ["renderer", "b.example", "https://b.example/?x=<redacted>"],
    ["renderer", "b.example", "https://b.example/?x=<redacted>"],
  ]);
  expect(lines.slice(3).map(({ referenceId }) => referenceId)).toEqual(["auth-url-1-a", null]);
  expect(written + logged.join()).not.toContain("s3cr3t");
});

test("10,000 refusals leave two files at most", () => {
  const path = authorizationRejectionLogPath(temporaryFolder());
  const append = rejectionLog(path, () => {});
  const refused = { referenceId: null, host: "a.example", allowedOrigins: [] };
  for (let at = 0; at < 10_000; at++) append({ ...refused, rawValue: `https://a.example/${at}` }, "main", new Date());
  const files = readdirSync(dirname(path)).toSorted();
  expect(files).toHaveLength(2);
  const [current = "", old = ""] = files.map((name) => readFileSync(`${dirname(path)}/${name}`, "utf8"));
  expect(current).toMatch(/a\.example\/9999"[^\n]*\n$/);
  expect(old.length).toBeLessThan(263_000);
});

test.each<[string, () => Promise<boolean>, string]>([
  ["refuses", async () => false, "os_opener_error"],
  ["fails", () => Promise.reject(new Error("https://a.example/?s3cr3t")), "os_opener_error"],
  ["doesn't answer", () => new Promise(() => {}), "timeout"],
])("a system that %s opens nothing", async (_, openExternal, reason) => {
  const logged: unknown[] = [];
  const opening = { url: allowed, trustedSender: true, openExternal, appendRejection: () => {}, timeoutMs: 5 };
  const log = (...line: unknown[]) => void logged.push(line);
  expect(await openExternalAuthorization({ ...opening, log })).toBe(false);
  expect(logged).toEqual([["error", expect.any(String), { reason }]]);
});

test("the page gets the last eight callbacks that came before it listened, then each at once; forged ones are dropped", async () => {
  const { host, shell, desktopOf, system } = hostForTest({ platform: "darwin" });
  const deliver = (address: string) => system.report("open-address", { address, refused: false, refuse: () => {} });
  for (let at = 1; at <= 4; at++) deliver(callback(at));
  const page = await desktopOf(host.main.open());
  for (let at = 5; at <= 9; at++) await host.launches.arrived({ arguments: ["--flag", callback(at)], folder: "/" });
  for (const forged of [
    "morvanedesktop://connectors/callback?state=short",
    "morvanedesktop://other/?state=0123456789abcdef",
  ]) {
    deliver(forged);
  }
  const heard: string[] = [];
  page.onConnectorCallback?.((address) => heard.push(address));
  expect(heard).toEqual([]);
  page.connectorCallbacksReady?.();
  await expect.poll(() => heard).toEqual([2, 3, 4, 5, 6, 7, 8, 9].map(callback));
  deliver(callback(1));
  expect(heard.at(-1)).toBe(callback(1));
  expect(await page.connectorCallbackScheme?.()).toBe("morvanedesktop");

  // A page that loads anew has to say again that it listens.
  await host.main.current?.load("/index.html");
  deliver(callback(2));
  expect(heard).toHaveLength(9);
  expect(shell.windows).toHaveLength(1);
});

test("where nobody hands our addresses over, the page can tell", async () => {
  const { host, desktopOf } = hostForTest({ offers: [] });
  expect(await (await desktopOf(host.main.open())).connectorCallbackScheme?.()).toBeNull();
});
