import { expect, test, vi } from "vitest";
import { tokenStorage } from "#src/utils/session/index.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { signedInCloud } from "#test/support/signed-in-cloud.ts";
import { clearAllAuthState, loginWithAuthProxy } from "../index.ts";
import { AuthProxyError } from "../auth-proxy-error.ts";
import {
  applyChangedPassword,
  classifyPasswordMethodFailure,
  deregisterConfirm,
  initChangePassword,
  identifierCalls,
  passwordCalls,
  prefetchAccountSecurityMethod,
  runMfaRotation,
  sendChangePasswordCode,
  verifyPassword,
} from "./index.ts";

const email = "demo@example.com";
const INIT = "POST /api/vorn/v1/auth/change-password/init";
const CONFIRM = "POST /api/vorn/v1/account/deregister/confirm";

beginWithoutAccount();

async function signedIn(options?: Parameters<typeof signedInCloud>[0]) {
  const home = await signedInCloud(options);
  const begun = () => home.asked().filter((request) => request.startsWith(INIT)).length;
  return { ...home, begun };
}

test("the current password opens the way to a new one", async () => {
  const { begun } = await signedIn();
  const [one, other] = await Promise.all([initChangePassword(), initChangePassword()]);
  expect([one === other, begun()]).toEqual([true, 1]);

  await expect(verifyPassword("wrong")).rejects.toMatchObject({ reason: "INVALID_CODE" });
  const { flowId } = await verifyPassword("tolv-demo-1");
  await applyChangedPassword(flowId, "a new one 2");
  await loginWithAuthProxy(email, "a new one 2");
});

test.each(["password", "phone", "email"] as const)(
  "a change of the %s that was begun ahead serves its page once, and nobody else",
  async (change) => {
    const { signIn, asked } = await signedIn();
    const calls = change === "password" ? passwordCalls : identifierCalls(change);
    const begun = () => asked().filter((request) => request.includes("/init")).length;
    const ahead = await prefetchAccountSecurityMethod(change);
    expect([await calls.begin(), begun()]).toEqual([ahead, 1]);
    await calls.begin();
    expect(begun()).toBe(2);

    await prefetchAccountSecurityMethod(change);
    clearAllAuthState();
    signIn();
    await calls.begin();
    expect(begun()).toBe(4);
  },
);

test("a cloud that only says yes has sent the code", async () => {
  await signedIn();
  cloudAnswersWith((path, data) => (path.endsWith("/send-code") ? undefined : data));
  const { flowId, channels } = await initChangePassword();
  expect(await sendChangePasswordCode(flowId, channels[0]?.id ?? "")).toEqual({ cooldown: 0, expiresIn: 0 });
});

test("a rate limit is remembered until it is over", async () => {
  const { cloud, begun } = await signedIn();
  cloud.fail(INIT, { code: "rate_limited", reason: "RATE_LIMIT_EXCEEDED", meta: { retry_after: 30 } });
  const earliest = Date.now() + 30_000;
  const refusals = [await initChangePassword().catch(Object), await initChangePassword().catch(Object)];
  const [{ status, retryAt }, again] = refusals;
  expect([status, retryAt >= earliest, retryAt <= Date.now() + 30_000, again.retryAt]).toEqual([
    429,
    true,
    true,
    retryAt,
  ]);
  expect(begun()).toBe(1);
  vi.setSystemTime(retryAt);
  await initChangePassword();
});

test("an account without a password can't be proven with one", async () => {
  const { begun } = await signedIn({ accounts: [{ identifier: email }] });
  await expect(verifyPassword("any")).rejects.toMatchObject({ reason: "NO_VERIFICATION_METHOD" });
  expect(begun()).toBe(1);
});

const refused = (status: number, reason: string, meta?: Record<string, unknown>) =>
  new AuthProxyError(status, { code: "x", reason, ...(meta && { meta }) });

test.each([
  ["a long rate limit", refused(429, "", { retry_after: 10_000 }), { kind: "rate-limited", retryAt: 601_000 }],
  ["one without a time", refused(400, "RATE_LIMITED_IP"), { kind: "rate-limited", retryAt: 61_000 }],
  ["a signature", refused(401, "QCAP_CLOCK_SKEW"), { kind: "temporary" }],
  ["an ended session", refused(401, ""), { kind: "auth-required" }],
  ["another account", { data: { data: { reason: "SUBJECT_MISMATCH" } } }, { kind: "auth-required" }],
  ["no method", refused(400, "NO_VERIFICATION_METHOD"), { kind: "unavailable" }],
  ["no network", new TypeError("fetch failed"), { kind: "network" }],
  ["anything else", refused(500, ""), { kind: "temporary" }],
])("%s is told apart", (_, error, kind) => {
  expect(classifyPasswordMethodFailure(error, 1000)).toEqual(kind);
});

test("deleting the account counts only when the cloud confirms it", async () => {
  const { cloud } = await signedIn({ accounts: [{ identifier: email, password: "tolv-demo-1" }] });
  cloud.fail(CONFIRM, { code: "unavailable", reason: "LATER" });
  await expect(deregisterConfirm("none")).rejects.toMatchObject({ reason: "LATER" });
  await expect(deregisterConfirm("none")).rejects.toMatchObject({ reason: "FLOW_INVALID" });
});

test("a change of the second factor replaces the tokens, also after the first ones were revoked", async () => {
  const { cloud } = await signedIn();
  const used: string[] = [];
  await runMfaRotation(async (accessToken) => {
    used.push(accessToken);
    if (used.length === 1) throw refused(401, "AUTH_TOKEN_REVOKED");
    return { token: cloud.signIn(email) };
  });
  expect(new Set(used).size).toBe(2);
  expect(used).not.toContain(tokenStorage.getAccessToken());
});
