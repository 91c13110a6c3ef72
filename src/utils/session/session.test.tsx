import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { toBase64Url } from "#shared/base64.ts";
import { fillStorage } from "#test/support/full-storage.ts";
import { hostForTest } from "#test/support/host.ts";
import { STORAGE_KEYS, storage } from "../storage/index.ts";
import { EPOCH_STORAGE_KEY, getSessionEpoch } from "./epoch.ts";
import {
  getRegion,
  crossedSessionBoundary,
  deleteOwnedRecord,
  isRegionSelectionLocked,
  jwtSubject,
  readOwnedRecord,
  setRegion,
  signOutSteps,
  standingNow,
  subscribeRegion,
  subscribeSessionEpochBoundary,
  tokenStorage,
  writeOwnedRecord,
} from "./index.ts";
import type { Standing, UserInfo } from "./index.ts";

const tokenFor = (payload: unknown) => `h.${toBase64Url(new TextEncoder().encode(JSON.stringify(payload)))}.s`;
const token = (sub: string) => tokenFor({ sub });
const signIn = (sub: string, expiresIn = 3600) =>
  tokenStorage.setTokens(token(sub), `rt_${sub}`, "", expiresIn, { resetUserMetadata: true });
const profile = (sub: string): UserInfo => ({ sub, preferred_username: "", name: "Robin", nickname: "", email: "" });
const pageStorage = () => JSON.stringify(localStorage);
const storedByAnotherWindow = (key: string | null) => window.dispatchEvent(new StorageEvent("storage", { key }));

beforeEach(() => localStorage.clear());
afterEach(() => {
  globalThis.desktop = undefined;
  localStorage.clear();
});

test("on the desktop no token reaches the page's storage, and all windows share one session", async () => {
  const host = hostForTest();
  const [first, second] = [await host.open(), await host.open()];
  globalThis.desktop = second;
  expect(tokenStorage.getAccessToken()).toBeUndefined();
  globalThis.desktop = first;
  signIn("ann");
  tokenStorage.setAiRefreshToken("rt_ai");
  expect(pageStorage()).not.toMatch(/rt_|h\./);

  globalThis.desktop = second;
  expect(tokenStorage.getAccessToken()).toBe(token("ann"));
  expect(tokenStorage.isTokenExpiringSoon()).toBe(false);
  tokenStorage.setTokens("new", "rt_new", "", 60);
  globalThis.desktop = first;
  expect([tokenStorage.getAccessToken(), tokenStorage.getRefreshToken()]).toEqual(["new", "rt_new"]);
  expect(tokenStorage.isTokenExpiringSoon()).toBe(true);
  expect(tokenStorage.getUserSub()).toBe("ann");

  globalThis.desktop = await hostForTest({ folder: host.folder }).open();
  expect([tokenStorage.getRefreshToken(), tokenStorage.getAiRefreshToken()]).toEqual(["rt_new", "rt_ai"]);
  expect(host.logged).toEqual([]);
});

test("without a key store the sign-in ends with the run, and nothing else is lost", async () => {
  const { folder, open } = hostForTest({ secrets: undefined });
  globalThis.desktop = await open();
  storage.setString("draft", "unsent");
  signIn("ann");
  expect([tokenStorage.outlivesRestart(), tokenStorage.hasSession()]).toEqual([false, true]);
  globalThis.desktop = await hostForTest({ folder, secrets: undefined }).open();
  expect([tokenStorage.hasSession(), tokenStorage.getUserSub()]).toEqual([false, undefined]);
  expect(storage.getString("draft")).toBe("unsent");
});

test("tokens that are newer than the page's storage bring nobody into the account before", async () => {
  globalThis.desktop = await hostForTest().open();
  signIn("ann");
  const standing = standingNow();
  const onDisk = Object.entries(localStorage);
  tokenStorage.clear();
  signIn("bob");
  localStorage.clear();
  for (const [key, text] of onDisk) localStorage.setItem(key, String(text));
  expect(tokenStorage.getUserSub()).toBe("ann");
  tokenStorage.recogniseAccount();
  expect([tokenStorage.getUserSub(), crossedSessionBoundary(standing)]).toEqual(["bob", true]);
  const known = getSessionEpoch();
  tokenStorage.recogniseAccount();
  expect(getSessionEpoch()).toBe(known);
});

test.each(["the desktop", "a plain browser"])("on %s a full storage keeps nobody from signing in", async (place) => {
  const isDesktop = place === "the desktop";
  if (isDesktop) globalThis.desktop = await hostForTest().open();
  signIn("ann");
  const [epoch, standing] = [getSessionEpoch(), standingNow()];
  const makeRoom = fillStorage();
  onTestFinished(makeRoom);
  signIn("bob");
  expect([tokenStorage.getRefreshToken(), tokenStorage.getUserSub()]).toEqual(["rt_bob", "bob"]);
  expect([crossedSessionBoundary(standing), tokenStorage.outlivesRestart()]).toEqual([true, isDesktop]);
  makeRoom();
  tokenStorage.clear();
  expect([tokenStorage.hasSession(), Number(getSessionEpoch()) - Number(epoch)]).toEqual([false, 2]);
});

test("secrets that an older version left in the page's storage move into the host", async () => {
  const userInfo = profile("ann");
  storage.setObject(STORAGE_KEYS.session, { refreshToken: "rt", idToken: "id", userId: "7", userInfo });
  storage.setString(STORAGE_KEYS.aiRefreshToken, "rt_ai");
  globalThis.desktop = await hostForTest().open();
  expect([tokenStorage.getRefreshToken(), tokenStorage.getIdToken()]).toEqual(["rt", "id"]);
  expect(tokenStorage.getAiRefreshToken()).toBe("rt_ai");
  expect([tokenStorage.getUserSub(), tokenStorage.getUserId(), tokenStorage.getUserInfo()]).toEqual([
    "ann",
    "7",
    userInfo,
  ]);
  expect(pageStorage()).not.toContain("rt");
});

test("the epoch changes with each sign-in and sign-out, not with a refresh, and each change is heard once", () => {
  const heard = vi.fn();
  const off = subscribeSessionEpochBoundary(heard);
  signIn("ann");
  const [ann, standing] = [getSessionEpoch(), standingNow()];
  storedByAnotherWindow(EPOCH_STORAGE_KEY);
  tokenStorage.setTokens(token("ann"), "rt_2", "", 3600);
  expect([getSessionEpoch(), heard.mock.calls.length]).toEqual([ann, 1]);

  tokenStorage.clear();
  tokenStorage.clear();
  expect(heard).toHaveBeenCalledTimes(2);
  expect([crossedSessionBoundary(standing), tokenStorage.getUserSub()]).toEqual([false, undefined]);

  storage.setString(EPOCH_STORAGE_KEY, "9");
  storedByAnotherWindow("another key");
  expect(heard).toHaveBeenCalledTimes(2);
  storedByAnotherWindow(EPOCH_STORAGE_KEY);
  expect(heard).toHaveBeenCalledTimes(3);
  signIn("ben");
  off();
  expect(crossedSessionBoundary(standing)).toBe(true);
});

test("nothing of an earlier session reaches the next account", () => {
  signIn("ann");
  const ann = standingNow();
  tokenStorage.setUserInfo(profile("ann"), ann);
  expect(tokenStorage.getUserInfo()).toEqual(profile("ann"));
  tokenStorage.setAiRefreshToken("rt_ai_ann");
  signIn("ben");
  tokenStorage.setUserInfo(profile("ann"), ann);
  tokenStorage.setPendingOwnerSub("ann", ann);
  expect([tokenStorage.getUserInfo(), tokenStorage.getAiRefreshToken()]).toEqual([undefined, undefined]);
  expect(tokenStorage.getUserSub()).toBe("ben");
});

test.each<[string, (standing: Standing, newest: { at: number }) => unknown]>([
  ["the account", () => signIn("ben")],
  ["the account in another window", () => storage.setString(EPOCH_STORAGE_KEY, "99")],
  ["the region", () => setRegion("CN")],
  ["what else it was begun under", (_, newest) => (newest.at = 2)],
  ["whoever asked", ({ end }) => end()],
])("an answer comes too late once %s has changed or gone", (_, change) => {
  const newest = { at: 1 };
  const used: string[] = [];
  const standing = standingNow(() => newest.at === 1);
  const { signal, take } = standing;
  expect([take("early", (answer) => used.push(answer)), signal.aborted]).toEqual([true, false]);
  change(standing, newest);
  expect([take("late", (answer) => used.push(answer)), used]).toEqual([false, ["early"]]);
  expect(standing.check).toThrow("account session changed");
});

test.each([
  ["blanks around it", tokenFor({ sub: " ann " }), "ann"],
  ["signs beyond ASCII", tokenFor({ sub: "林晓?>" }), "林晓?>"],
  ["a blank one", tokenFor({ sub: " " }), undefined],
  ["none", tokenFor({}), undefined],
  ["no JSON", "h.e30x.s", undefined],
  ["no token", "rt_1", undefined],
])("the subject of a token with %s", (_name, jwt, subject) => expect(jwtSubject(jwt)).toBe(subject));

test("the region follows the user's choice in any window", () => {
  const [heard, cleared] = [vi.fn(), vi.fn()];
  const offs = [subscribeRegion(heard), signOutSteps.fill("clearConnectorFreshness", cleared)];
  storage.setString("morvane_region", "cn");
  expect(getRegion()).toBe("Global");
  setRegion("Global");
  expect([heard.mock.calls.length, cleared.mock.calls.length]).toEqual([0, 0]);
  setRegion("CN");
  expect([heard.mock.calls.length, cleared.mock.calls.length]).toEqual([1, 1]);
  storage.setString("morvane_region", "Global");
  expect(getRegion()).toBe("Global");
  for (const off of offs) off();
});

test("before any choice, the region is the only one that has a cloud", async () => {
  globalThis.desktop = await hostForTest({ settings: { MORVANE_CLOUD_GATEWAY_CN: "https://cn.example.com" } }).open();
  expect([getRegion(), isRegionSelectionLocked()]).toEqual(["CN", false]);
  setRegion("Global");
  expect(getRegion()).toBe("Global");
});

test("an edition with one region keeps it", async () => {
  globalThis.desktop = await hostForTest({ settings: { MORVANE_PINNED_REGION: "CN" } }).open();
  setRegion("Global");
  expect([getRegion(), isRegionSelectionLocked(), storage.contains("morvane_region")]).toEqual(["CN", true, false]);
});

test("a step that was borrowed is its owner's again, in whatever order the others end", async () => {
  const ran: string[] = [];
  const [endFirst, endSecond, endThird] = ["first", "second", "third"].map((owner) =>
    signOutSteps.fill("deleteGuides", () => ran.push(owner)),
  );
  for (const end of [endSecond, endThird, endFirst]) {
    await signOutSteps.run("deleteGuides");
    end?.();
  }
  await signOutSteps.run("deleteGuides");
  expect(ran).toEqual(["third", "third", "first"]);
});

test("a sign-out runs every filled step in its order, whatever fails", async () => {
  const ran: string[] = [];
  const logged = vi.spyOn(console, "error").mockReturnValue();
  const offs = [
    signOutSteps.fill("reload", () => ran.push("reload")),
    signOutSteps.fill("scrubChat", () => {
      ran.push("scrubChat");
      throw new Error("broken");
    }),
    signOutSteps.fill("revokePlannerGrants", async () => {
      ran.push("revokePlannerGrants");
      await Promise.resolve();
      ran.push("revoked");
    }),
    signOutSteps.fill("sealPortableMemory", () => ran.push("sealPortableMemory")),
  ];
  const over = signOutSteps.run("memory", "connection", "account", "rememberedDevices", "window");
  expect(ran).toEqual(["sealPortableMemory", "revokePlannerGrants", "scrubChat", "reload"]);
  await over;
  expect(ran.at(-1)).toBe("revoked");
  expect(logged).toHaveBeenCalledOnce();
  logged.mockRestore();
  for (const off of offs) off();
});

test("what an account stores is for that account alone", () => {
  expect(writeOwnedRecord("k", 1)).toBe(false);
  signIn("ann");
  expect([writeOwnedRecord("k", [1]), readOwnedRecord("k")]).toEqual([true, [1]]);
  const makeRoom = fillStorage();
  expect([writeOwnedRecord("k", [2]), readOwnedRecord("k")]).toEqual([false, [1]]);
  makeRoom();
  tokenStorage.clear();
  expect([readOwnedRecord("k"), storage.contains("k")]).toEqual([undefined, true]);
  signIn("ben");
  expect([readOwnedRecord("k"), storage.contains("k")]).toEqual([undefined, false]);
  for (const damaged of ["{", "[]", '{"ownerSub":"ben"}', '{"value":1}']) {
    storage.setString("k", damaged);
    expect([readOwnedRecord("k"), storage.contains("k")]).toEqual([undefined, false]);
  }
});

test("what an account has stored is there again when it comes back, whatever others did under the same name", () => {
  signIn("ann");
  writeOwnedRecord("k", "ann's");
  signIn("ben");
  deleteOwnedRecord("k");
  writeOwnedRecord("k", "ben's");
  // Whose window it is isn't known for a moment.
  tokenStorage.clear();
  deleteOwnedRecord("k");
  const seen = ["ann", "ben", "ann"].map((sub) => {
    signIn(sub);
    return readOwnedRecord("k");
  });
  expect(seen).toEqual(["ann's", "ben's", "ann's"]);
  deleteOwnedRecord("k");
  expect(readOwnedRecord("k")).toBeUndefined();
});
