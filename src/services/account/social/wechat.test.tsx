import { once } from "node:events";
import { get, type IncomingMessage } from "node:http";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { resetQcapSession } from "#src/utils/qcap/index.ts";
import { setRegion, tokenStorage } from "#src/utils/session/index.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { hostForTest } from "#test/support/host.ts";
import { gatewaySettings } from "#shared/cloud-addresses.ts";
import { startCloud } from "#sim/cloud/start.ts";
import { clearAllAuthState } from "../ai-access.ts";
import {
  beginWechatSignIn,
  cancelWechatSignIn,
  completeWechatSignIn,
  getPendingWechatSignIn,
  sendWechatPhoneCode,
} from "./wechat.ts";
import type { PendingWechatSignIn } from "./wechat-attempt.ts";

const SOCIAL = "POST /api/vorn/v1/auth/social-token";

beforeEach(() => {
  localStorage.clear();
  setRegion("CN");
});
afterEach(() => {
  cancelWechatSignIn();
  clearAllAuthState();
  resetQcapSession();
  setRegion("Global");
  localStorage.clear();
  vi.useRealTimers();
});

/** A cloud in which one WeChat belongs to an account, and the codes of WeChat's page. */
async function wechat() {
  const accounts = [
    { identifier: "13800000000", wechat: "known" },
    { identifier: "13900000000", wechat: "another", fixedCode: "246810" },
  ];
  const cloud = await startCloud({ region: "CN", accounts });
  globalThis.desktop = await hostForTest({ settings: gatewaySettings({ CN: cloud.url, Global: "" }) }).open();
  onTestFinished(async () => {
    globalThis.desktop = undefined;
    await cloud.close();
  });
  const codeOf = async (as: string) => {
    const confirm = new URL("/sim/wechat/confirm", cloud.url);
    confirm.search = new URLSearchParams({ as, redirect_uri: "https://app.example/" }).toString();
    const [answer] = (await once(get(confirm), "response")) as [IncomingMessage];
    return new URL(answer.headers.location ?? "").searchParams.get("code") ?? "";
  };
  return { cloud, codeOf };
}

const code = (error: unknown) => (error as { code?: string }).code ?? String(error);
const failure = (work: Promise<unknown>) => work.then(() => "none", code);

async function pending(codeOf: (as: string) => Promise<string>): Promise<PendingWechatSignIn> {
  const begun = await beginWechatSignIn(await codeOf("new"));
  if (begun.status !== "phone_required") throw new Error("no phone number was asked for");
  return begun;
}

test("a WeChat that belongs to an account signs in at once", async () => {
  const { codeOf } = await wechat();
  expect(await beginWechatSignIn(await codeOf("known"))).toMatchObject({ status: "authenticated" });
  expect([tokenStorage.hasSession(), tokenStorage.getAiRefreshToken() !== undefined]).toEqual([true, true]);
  expect(await failure(beginWechatSignIn("used"))).toBe("CODE_EXPIRED");
  expect(await failure(beginWechatSignIn(" "))).toBe("CODE_EXPIRED");
});

test("a new WeChat needs a phone number, one request at a time", async () => {
  const { cloud, codeOf } = await wechat();
  const handle = await pending(codeOf);
  expect(getPendingWechatSignIn(handle.id)).toBe(handle);
  const [sent, overlapping] = await Promise.all([
    sendWechatPhoneCode(handle, "137 0000 0000"),
    failure(sendWechatPhoneCode(handle, "137 0000 0000")),
  ]);
  expect([sent, overlapping]).toEqual([{ cooldownSeconds: 60 }, "IN_PROGRESS"]);
  expect(await failure(sendWechatPhoneCode(handle, "137 0000 0000"))).toBe("RATE_LIMITED");
  for (const typed of ["12345", "1234567", "12345a"]) {
    expect(await failure(completeWechatSignIn(handle, "13700000000", typed))).toBe("SMS_CODE_INVALID");
  }
  await completeWechatSignIn(handle, "13700000000", ` ${cloud.outbox[0]?.code} `);
  expect([tokenStorage.hasSession(), getPendingWechatSignIn(handle.id)]).toEqual([true, undefined]);
});

test("a cloud that only says yes has sent the code", async () => {
  const { codeOf } = await wechat();
  const handle = await pending(codeOf);
  cloudAnswersWith((path, data) => (path.endsWith("/send-code") ? undefined : data));
  expect(await sendWechatPhoneCode(handle, "13700000000")).toEqual({ cooldownSeconds: 0 });
});

test("a number that has another WeChat isn't taken over", async () => {
  const { codeOf } = await wechat();
  const handle = await pending(codeOf);
  await sendWechatPhoneCode(handle, "13900000000");
  expect(await failure(completeWechatSignIn(handle, "13900000000", "246810"))).toBe("ACCOUNT_LINKING_CONFLICT");
  expect(tokenStorage.hasSession()).toBe(false);
});

test("an answer that comes after the region changed is dropped", async () => {
  const { cloud, codeOf } = await wechat();
  cloud.fail(SOCIAL, { hold: "wechat" });
  const late = failure(beginWechatSignIn(await codeOf("known")));
  setRegion("Global");
  expect([await late, tokenStorage.hasSession()]).toEqual(["REGION_UNAVAILABLE", false]);
  expect(await failure(beginWechatSignIn("any"))).toBe("REGION_UNAVAILABLE");
});

test("the wait for a phone number ends after ten minutes, counted from the start", async () => {
  const { cloud, codeOf } = await wechat();
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"], now: Date.now() });
  const handle = await pending(codeOf);
  expect(handle.expiresAt).toBe(Date.now() + 600_000);
  vi.advanceTimersByTime(600_000);
  expect(await failure(sendWechatPhoneCode(handle, "13700000000"))).toBe("TICKET_EXPIRED");
  expect(cloud.outbox).toEqual([]);
});
