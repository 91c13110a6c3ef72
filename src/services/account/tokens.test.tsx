import { expect, onTestFinished, test, vi } from "vitest";
import { NothingSaidError, transcribeChatAudio } from "#src/services/speech/transcribe.ts";
import { session, sessionKey, tokenStorage } from "#src/utils/session/index.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { signedInCloud } from "#test/support/signed-in-cloud.ts";
import {
  clearAllAuthState,
  ensureAiCloudSession,
  getAiAccessToken,
  getAiAccessTokenOptional,
  getUserInfoViaAuthProxy,
  getVornDeviceAccessToken,
  persistVornAuthBundle,
  refreshTokenViaAuthProxy,
  request,
  vornAuthedQcapJSON,
  vornAuthedQcapJSONWithStatus,
} from "./index.ts";

const REFRESH = "POST /api/vorn/v1/auth/refresh";
const ME = "GET /api/vorn/v1/me";
const email = "demo@example.com";

beginWithoutAccount();

async function signedIn(options?: Parameters<typeof signedInCloud>[0]) {
  const home = await signedInCloud(options);
  const expired: string[] = [];
  onTestFinished(session.onExpired((reason) => expired.push(reason)));
  const asked = () => home.asked().filter((line) => !line.includes("client-auth"));
  return { ...home, asked, expired };
}

/** As if the hour of the access token had passed. */
function letTokensExpire() {
  vi.useFakeTimers({ toFake: ["Date"] });
  vi.setSystemTime(Date.now() + 3600_000);
}

test("calls with an expired token share one refresh", async () => {
  const { asked, expired } = await signedIn();
  letTokensExpire();
  await Promise.all([getUserInfoViaAuthProxy(), getUserInfoViaAuthProxy(), getVornDeviceAccessToken()]);
  expect(asked()).toEqual([REFRESH, ME, ME]);
  expect(expired).toEqual([]);
});

test("what was dictated is written although the cloud has ended the token before its time", async () => {
  const { asked, cloud } = await signedIn();
  const hear = "POST /ai/v1/audio/transcriptions";
  cloud.fail(hear, { code: "unauthorized", reason: "AUTH_TOKEN_EXPIRED" });
  const { text } = await transcribeChatAudio({ blob: new Blob(["milk"]) });
  expect([text, asked()]).toEqual([expect.stringContaining("milk"), [hear, REFRESH, hear]]);
});

test("an hour of dictation is written", async () => {
  await signedIn();
  const body = JSON.stringify({ text: "words ".repeat(12_000) });
  globalThis.desktop = { ...globalThis.desktop, netFetch: async () => ({ status: 200, headers: {}, body }) } as never;
  expect((await transcribeChatAudio({ blob: new Blob(["?"]) })).text).toHaveLength(71_999);
});

test.each([
  ['{"text":" "}', true],
  ["<html>Please sign in to this network</html>", false],
  ["", false],
])("only a recording that was heard counts as one without words: %j", async (body, isSilent) => {
  await signedIn();
  globalThis.desktop = { ...globalThis.desktop, netFetch: async () => ({ status: 200, headers: {}, body }) } as never;
  const failure: unknown = await transcribeChatAudio({ blob: new Blob(["?"]) }).catch((error: unknown) => error);
  expect([failure instanceof Error, failure instanceof NothingSaidError]).toEqual([true, isSilent]);
});

test("calls whose token the cloud refuses share one refresh and are repeated once", async () => {
  const { asked, cloud } = await signedIn();
  const refuse = () => cloud.fail(ME, { code: "unauthorized", reason: "AUTH_TOKEN_EXPIRED" });
  refuse();
  refuse();
  await Promise.all([getUserInfoViaAuthProxy(), getUserInfoViaAuthProxy()]);
  expect(asked().filter((line) => line === REFRESH)).toHaveLength(1);
  refuse();
  refuse();
  await expect(getUserInfoViaAuthProxy()).rejects.toMatchObject({
    name: "AuthProxyError",
    reason: "AUTH_TOKEN_EXPIRED",
  });
});

test.each([
  ["is busy", { code: "unavailable", reason: "AUTH_TOKEN_INVALID" }, true],
  ["limits the rate", { code: "rate_limited", reason: "AUTH_TOKEN_INVALID" }, true],
  ["doubts the signature", { code: "unauthorized", reason: "QCAP_SIGNATURE_INVALID" }, true],
  ["answers nothing", "reset", true],
  ["refuses without a reason", { code: "unauthorized", reason: "" }, false],
  ["has ended the session", { code: "unauthorized", reason: "auth_token_revoked" }, false],
] as const)("a refresh when the cloud %s", async (_what, fault, stays) => {
  const { cloud, expired } = await signedIn();
  letTokensExpire();
  cloud.fail(REFRESH, fault);
  await expect(getUserInfoViaAuthProxy()).rejects.toThrow();
  expect([tokenStorage.hasSession(), expired.length]).toEqual([stays, stays ? 0 : 1]);
});

test("a network that answers in place of the cloud signs nobody out", async () => {
  const { world, expired } = await signedIn();
  letTokensExpire();
  world.refuses = () => ({ status: 401, headers: { "content-type": "text/html" }, bytes: "<html>Sign in</html>" });
  await expect(getUserInfoViaAuthProxy()).rejects.toThrow();
  expect([tokenStorage.hasSession(), expired]).toEqual([true, []]);
});

test("a window beside the main one isn't signed out when that can't renew the tokens now", async () => {
  const { cloud, expired } = await signedIn();
  cloud.fail(ME, { code: "unauthorized", reason: "AUTH_TOKEN_EXPIRED" });
  globalThis.desktop = { ...globalThis.desktop, auth: { renewToken: async () => null } };
  await expect(getUserInfoViaAuthProxy()).rejects.toThrow("couldn't renew");
  expect(expired).toEqual([]);
});

test("a renewal that takes longer than anybody waits for it isn't lost", async () => {
  const { asked, cloud, world, expired } = await signedIn();
  letTokensExpire();
  const limits: { ms: number; end: AbortController }[] = [];
  const timeout = vi.spyOn(AbortSignal, "timeout").mockImplementation((ms) => {
    const end = new AbortController();
    limits.push({ ms, end });
    return end.signal;
  });
  onTestFinished(() => timeout.mockRestore());
  cloud.fail(REFRESH, { hold: "refresh" });
  const impatient = getVornDeviceAccessToken();
  await world.holds.held("refresh");
  for (const { ms, end } of limits) if (ms <= 15_000) end.abort(new DOMException("late", "TimeoutError"));
  await expect(impatient).rejects.toMatchObject({ name: "TimeoutError" });
  const next = getVornDeviceAccessToken();
  world.holds.release("refresh");
  expect([await next, asked(), expired]).toEqual([tokenStorage.getAccessToken(), [REFRESH], []]);
});

test("a session that was revoked is reported expired, unless the caller takes care of it", async () => {
  const { cloud, signIn, expired } = await signedIn();
  cloud.revokeSessions(email);
  const quietly = { markSessionExpiredOnAuthFailure: false };
  await expect(vornAuthedQcapJSON("GET", "/api/vorn/v1/me", quietly)).rejects.toMatchObject({ status: 401 });
  expect([expired, tokenStorage.hasSession()]).toEqual([[], false]);
  signIn();
  cloud.revokeSessions(email);
  await expect(getUserInfoViaAuthProxy()).rejects.toMatchObject({ reason: "AUTH_TOKEN_REVOKED" });
  expect(expired).toEqual(["vorn authed qcap: session token revoked"]);
});

test("a pinned token is never renewed: its caller holds the refresh lease", async () => {
  const { asked } = await signedIn();
  const pinned = vornAuthedQcapJSON("GET", "/api/vorn/v1/me", { pinnedAccessToken: "old" });
  await expect(pinned).rejects.toMatchObject({ reason: "AUTH_TOKEN_INVALID" });
  expect([asked(), tokenStorage.hasSession()]).toEqual([[`${ME} AUTH_TOKEN_INVALID`], true]);
});

test("what a refresh brings too late harms neither a newer token nor another account", async () => {
  const { cloud, world } = await signedIn({
    accounts: [{ identifier: email }, { identifier: "ben@example.com" }],
  });
  const slowRefresh = async (meanwhile: () => void) => {
    cloud.fail(REFRESH, { hold: "refresh" });
    const refreshed = refreshTokenViaAuthProxy();
    await world.holds.held("refresh");
    meanwhile();
    world.holds.release("refresh");
    return refreshed;
  };
  const newer = cloud.signIn(email);
  await expect(slowRefresh(() => persistVornAuthBundle(newer))).resolves.toMatchObject({
    access_token: newer.access_token,
  });
  const ben = cloud.signIn("ben@example.com");
  await expect(slowRefresh(() => persistVornAuthBundle(ben, true))).rejects.toThrow("session changed");
  expect(tokenStorage.getRefreshToken()).toBe(ben.refresh_token);
  await expect(slowRefresh(clearAllAuthState)).resolves.toBeUndefined();
  expect(tokenStorage.hasSession()).toBe(false);
});

test("a result that belongs to the account before is dropped", async () => {
  const { cloud, signIn, world } = await signedIn();
  cloud.fail(ME, { hold: "me" });
  const profile = getUserInfoViaAuthProxy();
  await world.holds.held("me");
  signIn();
  world.holds.release("me");
  await expect(profile).rejects.toMatchObject({ name: "SessionBoundaryError" });
});

test("an answer that isn't a plain success passes where the caller admits it", async () => {
  const { cloud } = await signedIn();
  const ask = (admitted: number) =>
    vornAuthedQcapJSONWithStatus("GET", "/api/vorn/v1/me", {}, (status) => status === admitted);
  cloud.fail(ME, { code: "conflict", reason: "LATER" });
  await expect(ask(409)).resolves.toMatchObject({ status: 409, env: { reason: "LATER" } });
  cloud.fail(ME, { code: "conflict", reason: "LATER" });
  await expect(ask(202)).rejects.toMatchObject({ status: 409, reason: "LATER" });
});

test("the AI services have a session of their own, renewed apart", async () => {
  const { asked, cloud, expired } = await signedIn();
  const first = await getAiAccessToken();
  expect(asked()).toEqual([]);
  letTokensExpire();
  const [second, same] = await Promise.all([getAiAccessToken(), getAiAccessTokenOptional()]);
  expect([second === first, second === same, asked()]).toEqual([false, true, [REFRESH]]);

  vi.setSystemTime(Date.now() + 3600_000);
  cloud.fail(REFRESH, { code: "unauthorized", reason: "INVALID_GRANT" });
  expect(await getAiAccessTokenOptional()).toBeUndefined();
  expect(expired).toEqual([]);
  expect(await ensureAiCloudSession()).toBe(true);
  expect(await getAiAccessToken()).not.toBe(second);

  vi.setSystemTime(Date.now() + 3600_000);
  cloud.fail(REFRESH, { code: "unauthorized", reason: "INVALID_GRANT" });
  expect(await getAiAccessTokenOptional()).toBeUndefined();
  const fromAnotherWindow = cloud.signIn(email).ai_cloud_token?.refresh_token ?? "";
  tokenStorage.setAiRefreshToken(fromAnotherWindow);
  expect(await getAiAccessToken()).toBeTruthy();

  vi.setSystemTime(Date.now() + 3600_000);
  cloud.revokeSessions(email);
  await expect(getAiAccessToken()).rejects.toThrow("SESSION_EXPIRED");
  expect(expired).toEqual(["ai-cloud refresh failed"]);
});

test("a renewal that brings no other refresh token leaves the old one in use", async () => {
  await signedIn();
  letTokensExpire();
  const known = tokenStorage.getAiRefreshToken();
  cloudAnswersWith((path, data) => (REFRESH.endsWith(path) ? { ...(data as object), refresh_token: undefined } : data));
  expect([await getAiAccessToken(), tokenStorage.getAiRefreshToken()]).toEqual([expect.any(String), known]);
});

test.each([
  [{ success: false, data: null, message: "not now" }, "not now"],
  [{ code: 200, data: {} }, undefined],
])("what the cloud says of itself counts, whatever the HTTP status: %j", async (said, refusal) => {
  await signedIn();
  const answer = async () => ({ status: 200, headers: {}, body: JSON.stringify(said) });
  globalThis.desktop = { ...globalThis.desktop, netFetch: answer } as never;
  const asked = request("/v1/api/anything", { authToken: "agent" });
  expect(
    await asked.then(
      () => undefined,
      ({ message }: Error) => message,
    ),
  ).toBe(refusal);
});

test("a window that is closed while it gets new tokens leaves the others signed in", async () => {
  const { cloud, expired } = await signedIn();
  letTokensExpire();
  cloud.fail(REFRESH, "lost-answer");
  await expect(getAiAccessToken()).rejects.toThrow();
  expect(await getAiAccessToken()).toBeTruthy();
  expect(expired).toEqual([]);
});

test("an account without AI services is asked for them once in a session", async () => {
  const { asked } = await signedIn({ accounts: [{ identifier: email, noAiBundle: true }] });
  const epoch = sessionKey();
  expect([await ensureAiCloudSession(), await ensureAiCloudSession()]).toEqual([false, false]);
  expect([asked(), sessionKey()]).toEqual([[REFRESH], epoch]);
});

test("the cloud's other services get the token that fits, and a fresh one when they refuse it", async () => {
  const { asked, cloud, expired, world } = await signedIn();
  const records = "GET /v1/api/auth/login-records";
  expect(await request("/v1/api/auth/login-records?days=3")).toMatchObject({ code: 0, data: { records: [] } });
  cloud.fail(records, { code: "unauthorized", reason: "OLD" });
  await request("/v1/api/auth/login-records", { authToken: "device" });
  expect(asked()).toEqual([records, records, REFRESH, records]);
  cloud.fail(records, { code: "conflict", reason: "STR0004" });
  await expect(request("/v1/api/auth/login-records")).rejects.toMatchObject({
    name: "ApiError",
    status: 409,
    code: "STR0004",
    data: { code: "STR0004" },
  });
  world.retold = () => ({ status: 200, json: { error: { reason: "busy" } } });
  await expect(request("/v1/api/auth/login-records")).rejects.toMatchObject({ name: "ApiError", status: 200 });
  delete world.retold;
  // One service that refuses everybody ends nobody's session.
  world.refuses = ({ path }) => (path.endsWith("/login-records") ? { status: 401, json: {} } : undefined);
  const refused = () =>
    expect(request("/v1/api/auth/login-records")).rejects.toMatchObject({ name: "ApiError", status: 401 });
  await refused();
  const before = asked().length;
  await refused();
  expect(asked().slice(before)).toEqual([records]);
  delete world.refuses;
  cloud.revokeSessions(email);
  await expect(request("/v1/api/auth/login-records", { markSessionExpiredOn401: false })).rejects.toThrow();
  clearAllAuthState();
  await expect(request("/v1/api/auth/login-records")).rejects.toMatchObject({ status: 401 });
  expect(expired).toEqual([]);
});
