import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  clearAllAuthState,
  listLoginRecords,
  persistVornAuthBundle,
  refreshTokenViaAuthProxy,
} from "#src/services/account/index.ts";
import { sendSignInCode, verifySignInCode } from "./code-sign-in.ts";
import { resetQcapSession } from "#src/utils/qcap/index.ts";
import { session, setRegion, signOutSteps, tokenStorage, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { cloudForTest } from "#test/support/cloud.ts";
import { hostForTest } from "#test/support/host.ts";
import { applyLocalSidebarAppPin, markPinsMoved } from "../device-apps/local-pins.ts";
import {
  consumeExplicitSignOut,
  initAuthStore,
  rememberAuthIdentifier,
  rememberedAuthIdentifier,
  signInWithPassword,
  useAuthChallenge,
  useAuthStore,
} from "./index.ts";
import { otherWindows } from "./other-windows.ts";
import { followAuthIdentifier } from "./remembered-identifiers.ts";

const email = "demo@example.com";
const LOGOUT = "POST /api/vorn/v1/auth/logout";
const reload = vi.fn();
let reloadReally = () => {};

beforeEach(() => {
  localStorage.clear();
  reloadReally = signOutSteps.fill("reload", reload);
  onTestFinished(reloadReally);
  onTestFinished(initAuthStore());
});
afterEach(() => {
  clearAllAuthState();
  resetQcapSession();
  localStorage.clear();
  sessionStorage.clear();
  reload.mockClear();
  useAuthStore.setState({ isLoggedIn: false, sessionExpired: false, userInfo: null });
});

async function signedIn(options: Parameters<typeof cloudForTest>[0] = {}) {
  const home = await cloudForTest(options);
  await signInWithPassword(email, "tolv-demo-1");
  rememberAuthIdentifier("Global", email);
  useAuthStore.getState().login("password");
  await expect.poll(() => useAuthStore.getState().userInfo?.email).toBe(email);
  return home;
}

test("a sign-in brings the profile and is on record", async () => {
  await signedIn();
  expect(useAuthStore.getState().isLoggedIn).toBe(true);
  await expect.poll(() => listLoginRecords()).toMatchObject([{ result: "success", login_method: "password" }]);
});

test("who has another address by now is asked for that one when the session has ended", async () => {
  await signedIn();
  rememberAuthIdentifier("Global", "before@example.com");
  followAuthIdentifier({ email: "r***n@example.com" } as never);
  expect(rememberedAuthIdentifier("Global")).toBe("before@example.com");
  await useAuthStore.getState().refreshUserInfo();
  expect(rememberedAuthIdentifier("Global")).toBe(email);
});

test("a profile whose first answer was lost comes without a look at the window: the chat waits for it", async () => {
  const { cloud } = await cloudForTest();
  await signInWithPassword(email, "tolv-demo-1");
  cloud.fail("GET /api/vorn/v1/me", { code: "unavailable", reason: "BUSY" });
  useAuthStore.getState().login();
  await expect.poll(() => useAuthStore.getState().userInfo?.email).toBe(email);
});

test("a code can be entered although the answer to its sending was lost", async () => {
  const { cloud } = await cloudForTest();
  const SEND = "POST /api/vorn/v1/auth/sign-in-or-up/send";
  cloud.fail(SEND, "lost-answer");
  await expect(sendSignInCode(email, "Global")).rejects.toThrow();
  // Before it tells anything, the cloud wants to see a challenge solved again.
  cloud.fail(SEND, { code: "step_up_required", reason: "CHALLENGE_REQUIRED" });
  const again = sendSignInCode(email, "Global");
  await expect.poll(() => useAuthChallenge.getState().asked).toBeTruthy();
  useAuthChallenge.getState().asked?.passed({ challenge_id: "1", challenge_pass: "1" });
  const { flow, cooldown } = await again;
  expect(cooldown).toBeGreaterThan(0);
  await verifySignInCode(flow, cloud.outbox.at(-1)?.code ?? "");
  expect(tokenStorage.hasSession()).toBe(true);

  // A browser repeats such a request by itself, and the cloud knows the repeated one.
  cloud.fail(SEND, { code: "unauthorized", reason: "QCAP_REPLAY" });
  cloud.fail(SEND, { code: "rate_limited", reason: "RATE_LIMIT_EXCEEDED", meta: { retry_after: 50 } });
  expect(await sendSignInCode("another@example.com", "Global")).toMatchObject({ cooldown: 50 });
});

test("signing out leaves nothing of the account on this computer and ends its session in the cloud", async () => {
  const { asked } = await signedIn();
  storage.setString(STORAGE_KEYS.preferredDeviceSn, "MVT1");
  storage.setString(`${STORAGE_KEYS.contextLibrary}:MVT1`, "{}");
  storage.setString(`${STORAGE_KEYS.storageScans}MVT1`, "{}");
  writeOwnedRecord(STORAGE_KEYS.feedbackContact, "demo@home.example");
  const pin = (deviceSn: string, name: string) =>
    applyLocalSidebarAppPin(deviceSn, { name, display_name: name, icon_emoji: "" }, true);
  expect([pin("MVT1", "copied-app"), pin("MVT0", "app-of-an-old-device")]).toEqual(["pinned", "pinned"]);
  markPinsMoved("MVT1");
  await useAuthStore.getState().logout();
  expect([useAuthStore.getState().isLoggedIn, tokenStorage.hasSession(), reload.mock.calls.length]).toEqual([
    false,
    false,
    1,
  ]);
  expect(JSON.stringify(Object.entries(localStorage))).not.toMatch(/demo@|MVT1|rt_|copied-app/);
  expect(JSON.stringify(Object.entries(localStorage))).toContain("app-of-an-old-device");
  expect(asked()).toContain(LOGOUT);
  expect([consumeExplicitSignOut(), consumeExplicitSignOut()]).toEqual([true, false]);

  await useAuthStore.getState().logout();
  useAuthStore.getState().login("password");
  expect(consumeExplicitSignOut()).toBe(false);
});

test.each([true, false])("a sign-out is over for good only when its second copy is clean: %s", async (isClean) => {
  await signedIn();
  onTestFinished(() => void (globalThis.desktop = undefined));
  const told: unknown[] = [];
  const keep = async () => {
    if (!isClean) throw new Error("the disk is full");
  };
  const accountSession = { forget: async (isGone: boolean) => void told.push(isGone) };
  globalThis.desktop = { accountSession, pageStorage: { keep } };
  await useAuthStore.getState().logout();
  expect(told).toEqual([isClean]);
});

test("a chat's own window closes when it has signed out, not before", async () => {
  await signedIn();
  onTestFinished(() => void (globalThis.desktop = undefined));
  const atClose: boolean[] = [];
  const closeCurrentDetachedChat = () => atClose.push(tokenStorage.hasSession());
  globalThis.desktop = { window: { role: "detached-chat", closeCurrentDetachedChat } };
  reloadReally();
  await useAuthStore.getState().logout();
  expect(atClose).toEqual([false]);
});

test("a chat's own window whose session is over leaves it to the main one to sign in again", async () => {
  await signedIn();
  onTestFinished(() => void (globalThis.desktop = undefined));
  const closeCurrentDetachedChat = vi.fn();
  globalThis.desktop = { window: { role: "detached-chat", closeCurrentDetachedChat } };
  reloadReally();
  const { markSessionExpired, acknowledgeSessionExpired } = useAuthStore.getState();
  markSessionExpired("revoked");
  acknowledgeSessionExpired();
  expect(closeCurrentDetachedChat).toHaveBeenCalledOnce();
});

test("who signs out in a chat's own window, which can't do that, is signed out by the main one, in the cloud, too", async () => {
  const { asked } = await signedIn();
  const main = globalThis.desktop;
  const host = hostForTest();
  (await host.open()).authCredentials?.set?.("refreshToken", "rt_of_main");
  const heard: unknown[] = [];
  const chat = new BroadcastChannel("morvane:auth");
  onTestFinished(() => chat.close());
  chat.addEventListener("message", ({ data }) => heard.push(data));
  globalThis.desktop = await host.open("detached-chat");
  await useAuthStore.getState().logout();
  globalThis.desktop = main;
  await expect.poll(() => heard).toMatchObject([{ event: "signs-out" }]);
  const wish = heard[0] as { at: number; session: string };
  // The main window may have slept meanwhile. What was meant for an earlier session ends none.
  const late: boolean[] = [];
  onTestFinished(otherWindows.hear((_event, isLate) => late.push(isLate)));
  for (const session of [`${wish.session}0`, wish.session])
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
    chat.postMessage({ ...wish, session, at: wish.at - 60_000 });
  await expect.poll(() => late).toEqual([true, false]);
  await expect.poll(asked).toContain(LOGOUT);
  expect(tokenStorage.hasSession()).toBe(false);
  await expect.poll(() => reload.mock.calls.length).toBe(1);
});

test.each(["the cloud", "the device"])("nobody waits long for %s to sign out", async (silent) => {
  const { cloud, world } = await signedIn();
  onTestFinished(() => void world.holds.release("sign-out"));
  if (silent === "the cloud") cloud.fail(LOGOUT, { hold: "sign-out" });
  else onTestFinished(signOutSteps.fill("destroyBoundDevices", () => new Promise(() => {})));
  const started = performance.now();
  await useAuthStore.getState().logout();
  expect(reload).toHaveBeenCalledOnce();
  expect(performance.now() - started).toBeLessThan(20_000);
});

test("a page that slept through a sign-out leaves the next sign-in alone, and shows nobody else's", async () => {
  const guest = "guest@example.com";
  const { cloud } = await signedIn({
    accounts: [email, guest].map((identifier) => ({ identifier, password: "tolv-demo-1" })),
  });
  const other = new BroadcastChannel("morvane:auth");
  onTestFinished(() => other.close());
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
  other.postMessage({ event: "signed-out", at: Date.now() - 60_000 });
  await expect.poll(() => reload.mock.calls.length).toBe(1);
  expect(tokenStorage.hasSession()).toBe(true);

  clearAllAuthState();
  await expect.poll(() => useAuthStore.getState().sessionExpired).toBe(true);
  persistVornAuthBundle(cloud.signIn(email), true);
  expect([useAuthStore.getState().sessionExpired, reload.mock.calls.length]).toEqual([false, 1]);
  clearAllAuthState();
  persistVornAuthBundle(cloud.signIn(guest), true);
  expect(reload).toHaveBeenCalledTimes(2);
  clearAllAuthState();
  setRegion("CN");
  persistVornAuthBundle(cloud.signIn(email), true);
  expect(reload).toHaveBeenCalledTimes(3);
});

test("an ended session is reported once, and not to someone who is signed out", async () => {
  const shown: boolean[] = [];
  onTestFinished(useAuthStore.subscribe(({ sessionExpired }) => shown.push(sessionExpired)));
  session.reportExpired("signed out");
  expect(shown).toEqual([]);
  await signedIn();
  shown.length = 0;
  session.reportExpired("first");
  session.reportExpired("second");
  expect(shown).toEqual([true]);
  useAuthStore.getState().acknowledgeSessionExpired();
  expect([reload.mock.calls.length, useAuthStore.getState().sessionExpired]).toEqual([1, false]);
});

test("the user hears of an ended session also from work that keeps its failures to itself", async () => {
  const { cloud } = await signedIn();
  cloud.revokeSessions(email);
  expect(await refreshTokenViaAuthProxy()).toBeUndefined();
  await expect.poll(() => useAuthStore.getState().sessionExpired).toBe(true);
});
