import { expect, test, vi } from "vitest";
import { sessionKey, setRegion, standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { cloudAnswersWith, cloudForTest } from "#test/support/cloud.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import {
  AuthProxyError,
  completeStepUp,
  getAiAccessToken,
  getUserInfoViaAuthProxy,
  initAuthChallenge,
  initCodeLogin,
  initForgotPassword,
  initSignInOrUp,
  isAuthChallengeRequiredError,
  loginWithAuthProxy,
  logoutViaAuthProxy,
  resetForgotPassword,
  sendCodeLogin,
  sendForgotPasswordCode,
  sendSignInOrUp,
  stepUpMetaFromError,
  updateVornProfile,
  uploadVornProfileAvatar,
  verifyAuthChallenge,
  verifyCodeLogin,
  verifyForgotPassword,
  verifySignInOrUp,
  verifyTotpChallenge,
} from "./index.ts";

const LOGIN = "POST /api/vorn/v1/auth/login";
const ME = "GET /api/vorn/v1/me";
const [email, password] = ["ann@example.com", "tolv-demo-1"];

beginWithoutAccount();

const cloudWith = (account = {}) =>
  cloudForTest({ accounts: [{ identifier: email, password, fixedCode: "246810", ...account }] });

test("a password signs in to account and AI services at once", async () => {
  const { asked } = await cloudWith();
  await loginWithAuthProxy(email, password);
  expect(asked().slice(1)).toEqual([LOGIN]);
  expect(await getUserInfoViaAuthProxy()).toMatchObject({ sub: tokenStorage.getUserSub(), email });
  await logoutViaAuthProxy();
  await expect(getUserInfoViaAuthProxy()).rejects.toBeInstanceOf(AuthProxyError);
});

test("where the first answer lacks them, a second sign-in gets the AI services' tokens, if it can", async () => {
  const { asked, cloud, world } = await cloudWith({ noAiBundle: true });
  await loginWithAuthProxy(email, password);
  expect(asked().slice(1)).toEqual([LOGIN, LOGIN]);
  expect(await getAiAccessToken()).toBeTruthy();

  const warned = vi.spyOn(console, "warn").mockReturnValue();
  cloud.fail(LOGIN, { hold: "login" });
  const again = loginWithAuthProxy(email, password);
  await world.holds.held("login");
  cloud.fail(LOGIN, { code: "unavailable", reason: "BUSY" });
  world.holds.release("login");
  const { refresh_token } = await again;
  expect([tokenStorage.getRefreshToken(), tokenStorage.getAiRefreshToken()]).toEqual([refresh_token, undefined]);
  expect(warned).toHaveBeenCalledOnce();
  warned.mockRestore();
});

test("a sign-in that answers after another one is dropped", async () => {
  const { cloud, world } = await cloudWith();
  cloud.fail(LOGIN, { hold: "login" });
  const slow = loginWithAuthProxy(email, password);
  await world.holds.held("login");
  await loginWithAuthProxy(email, password);
  const epoch = sessionKey();
  world.holds.release("login");
  await expect(slow).rejects.toMatchObject({ name: "SessionBoundaryError" });
  expect(sessionKey()).toBe(epoch);
});

test("a sign-in that answers after the region was changed is dropped", async () => {
  const { cloud, world } = await cloudWith();
  cloud.fail(LOGIN, { hold: "login" });
  const slow = loginWithAuthProxy(email, password);
  await world.holds.held("login");
  setRegion("CN");
  world.holds.release("login");
  await expect(slow).rejects.toMatchObject({ name: "SessionBoundaryError" });
  expect(tokenStorage.hasSession()).toBe(false);
  setRegion("Global");
});

test("a slider lets its user sign in", async () => {
  await cloudWith({ challenge: "slider" });
  const demanded: unknown = await loginWithAuthProxy(email, password).catch((error: unknown) => error);
  expect([isAuthChallengeRequiredError(demanded), stepUpMetaFromError(demanded)]).toEqual([
    true,
    { type: "slider", action: "password_login" },
  ]);
  const { challenge_id, background } = await initAuthChallenge({ action: "password_login", identifier: email });
  const x = Number(/<rect x="(\d+)"/.exec(decodeURIComponent(background ?? ""))?.[1]);
  const { challenge_pass } = await verifyAuthChallenge({ challenge_id, x });
  await loginWithAuthProxy(email, password, { challenge_id, challenge_pass });
  expect(tokenStorage.hasSession()).toBe(true);
});

test("an authenticator's code completes a sign-in", async () => {
  await cloudWith({ challenge: "totp" });
  const demanded: unknown = await loginWithAuthProxy(email, password).catch((error: unknown) => error);
  const { stepUpId = "" } = stepUpMetaFromError(demanded);
  await expect(verifyTotpChallenge({ step_up_id: stepUpId, code: "1" })).rejects.toMatchObject({
    reason: "CHALLENGE_INVALID",
  });
  await verifyTotpChallenge({ step_up_id: stepUpId, code: "246810" });
  await completeStepUp(stepUpId);
  expect(tokenStorage.hasSession()).toBe(true);
});

test("codes sign in, make accounts and replace a forgotten password", async () => {
  const { cloud } = await cloudWith();
  const sent = () => cloud.outbox.at(-1)?.code ?? "";

  const login = await initCodeLogin(email);
  expect((await sendCodeLogin(login.flow_id)).cooldown).toBeGreaterThan(0);
  await verifyCodeLogin(login.flow_id, sent());
  const ann = tokenStorage.getUserSub();

  const up = await initSignInOrUp("new@example.com");
  await sendSignInOrUp(up.flow_id);
  await verifySignInOrUp(up.flow_id, sent());
  expect(tokenStorage.getUserSub()).not.toBe(ann);

  vi.useFakeTimers({ toFake: ["Date"] }).setSystemTime(Date.now() + 120_000);
  const { flow_id, channels } = await initForgotPassword(email);
  expect(channels).toEqual([{ id: expect.any(String) as string, type: "email", masked: expect.any(String) as string }]);
  await sendForgotPasswordCode(flow_id, channels[0]?.id ?? "");
  await verifyForgotPassword(flow_id, sent());
  await resetForgotPassword(flow_id, "a-Better-one-2");
  await expect(loginWithAuthProxy(email, password)).rejects.toMatchObject({ reason: "AUTH_TOKEN_INVALID" });
  await loginWithAuthProxy(email, "a-Better-one-2");
  expect(tokenStorage.getUserSub()).toBe(ann);
});

test("a cloud that only says yes has sent the code and taken the new password", async () => {
  const { cloud } = await cloudWith();
  cloudAnswersWith((path, data) => (/\/(send|send-code|verify|reset)$/.test(path) ? undefined : data));
  const { flow_id, channels } = await initForgotPassword(email);
  expect(await sendForgotPasswordCode(flow_id, channels[0]?.id ?? "")).toEqual({ cooldown: 0, expires_in: 0 });
  await verifyForgotPassword(flow_id, cloud.outbox.at(-1)?.code ?? "");
  await resetForgotPassword(flow_id, "a-Better-one-2");
  await loginWithAuthProxy(email, "a-Better-one-2");
});

test("what the profile leaves out is as before, and what it empties is gone", async () => {
  await cloudWith();
  await loginWithAuthProxy(email, password);
  let told: object = { user_id: "u", name: "Ann", avatar: "https://pictures.example/ann" };
  cloudAnswersWith((path, data) => (path.endsWith("/me") ? told : data));
  const ann = await getUserInfoViaAuthProxy();
  tokenStorage.setUserInfo(ann, standingNow());
  told = { user_id: "u" };
  expect(await getUserInfoViaAuthProxy()).toEqual(ann);
  for (const empty of ["", null]) {
    told = { user_id: "u", name: empty, avatar: empty };
    const { avatar: _, avatar_url: __, ...rest } = ann;
    expect(await getUserInfoViaAuthProxy()).toEqual({ ...rest, name: "" });
  }
});

test.each([
  ["a reason in lower case", { reason: "challenge_required" }, true],
  ["its code", { code: "step_up_required" }, true],
  ["its message", { message: "Auth challenge required" }, true],
  ["nothing of the kind", { code: "forbidden", meta: { step_up_id: 5 } }, false],
])("a refusal asks for a challenge by %s", (_how, envelope, asks) => {
  const error = new AuthProxyError(403, envelope);
  expect([isAuthChallengeRequiredError(error), stepUpMetaFromError(error)]).toEqual([asks, {}]);
  expect(isAuthChallengeRequiredError(new Error("challenge required"))).toBe(false);
});

test("the profile can be changed, with a picture, and survives a change whose answer was lost", async () => {
  const { cloud } = await cloudWith();
  await loginWithAuthProxy(email, password);
  expect(await updateVornProfile({ name: "Ann" })).toMatchObject({ name: "Ann" });
  const picture = { name: 'me"\r\n.png', type: "image/png", bytes: new Uint8Array([1, 2, 3]) };
  const { avatar = "", avatar_url } = await uploadVornProfileAvatar(picture);
  expect(avatar).toBe(avatar_url);
  expect(new Uint8Array(await (await fetch(avatar)).arrayBuffer())).toEqual(picture.bytes);

  const failure = { code: "unavailable", reason: "UPSTREAM_LOGTO_UNAVAILABLE" } as const;
  cloud.fail("PATCH /api/vorn/v1/me", { ...failure, meta: { committed: true } });
  expect(await updateVornProfile({ name: "Anna" })).toMatchObject({ name: "Ann" });
  cloud.fail("PATCH /api/vorn/v1/me", { ...failure, meta: { committed: true } });
  cloud.fail(ME, { code: "unavailable", reason: "BUSY" });
  await expect(updateVornProfile({ name: "Anna" })).rejects.toMatchObject({ reason: failure.reason });
  cloud.fail("PATCH /api/vorn/v1/me", failure);
  await expect(updateVornProfile({ name: "Anna" })).rejects.toMatchObject({ reason: failure.reason });
});
