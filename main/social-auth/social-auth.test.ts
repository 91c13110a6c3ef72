import { expect, onTestFinished, test } from "vitest";
import type { Session, Sessions } from "#platform/sessions.ts";
import { Scope } from "#shared/scope.ts";
import { wechatAuthorizationUrl, wechatCallbackCode, wechatWebConfig } from "#shared/wechat-authorization.ts";
import { strangerHears } from "#test/support/stranger.ts";
import { CallbackWindow } from "../windows/callback-window.ts";
import { renderCallbackPage } from "./callback-page.ts";
import { GoogleAuthorization } from "./google-authorization.ts";
import { askWechat } from "./wechat-authorization.ts";

const scheme = "morvanedesktop";

/** Google's page as far as the application sees it: an address that the browser was given. */
function google(opens = true) {
  const opened: URL[] = [];
  const authorization = new GoogleAuthorization({
    clientId: "client",
    scheme: async () => scheme,
    openInBrowser: async (address) => {
      opened.push(new URL(address));
      return opens;
    },
  });
  const owner = new Scope();
  onTestFinished(() => owner.end());
  const start = async (hint?: string) => {
    const result = authorization.start(owner, hint);
    result.catch(() => {});
    const before = opened.length;
    await expect.poll(() => opened.length).toBe(before + 1);
    const asked = opened.at(-1)?.searchParams ?? new URLSearchParams();
    const answer = async (query: Record<string, string>, path = "") => {
      const address = new URL(asked.get("redirect_uri") + path);
      address.search = new URLSearchParams(query).toString();
      return fetch(address, { headers: { "accept-language": "zh-CN,zh" } });
    };
    return { result, asked, answer, state: asked.get("state") ?? "" };
  };
  return { start, owner };
}

test("Google's answer counts only with the state of the attempt, and once", async () => {
  const { result, asked, answer, state } = await google().start("a@b.co");
  expect([...asked.keys()].join()).toBe(
    "client_id,redirect_uri,response_type,scope,state,nonce,code_challenge,code_challenge_method,login_hint",
  );
  expect((await answer({ code: "stolen", state: "forged" })).status).toBe(200);
  expect((await answer({ code: "x", state }, "/elsewhere")).status).toBe(404);
  expect((await fetch(`${new URL(asked.get("redirect_uri")!).origin}//`)).status).toBe(404);
  // All accounts of the computer can read the address with which the browser was opened.
  const own = `${asked.get("redirect_uri")}?code=of-a-stranger&state=${state}`;
  expect(await strangerHears(own)).toBe("refused");
  const page = await answer({ code: "granted", state });
  expect(await page.text()).toContain(`<a href="${scheme}://focus">返回 Morvane Tolv</a>`);
  expect(await result).toMatchObject({ authorizationCode: "granted", redirectUri: asked.get("redirect_uri") });
  await answer({ code: "again", state }).catch(() => {});
});

test.each([
  ["the user cancels", ({ answer, state }: Attempt) => answer({ error: "access_denied", state })],
  ["another attempt begins", (_: Attempt, again: () => Promise<unknown>) => again()],
  ["the window closes", async (_: Attempt, _again: unknown, owner: Scope) => owner.end()],
])("the attempt is cancelled when %s", async (_, end) => {
  const { start, owner } = google();
  const attempt = await start();
  await end(attempt, start, owner);
  await expect(attempt.result).rejects.toThrow("GOOGLE_USER_CANCELLED");
});
type Attempt = Awaited<ReturnType<ReturnType<typeof google>["start"]>>;

test("a browser that can't be opened ends the attempt", async () => {
  const { result, asked } = await google(false).start();
  await expect(result).rejects.toThrow("GOOGLE_BROWSER_OPEN_FAILED");
  expect(asked.has("login_hint")).toBe(false);
});

test("the callback page speaks the user's language, or English", () => {
  expect(renderCallbackPage("done", "zh", scheme)).toContain('<html lang="zh-CN">');
  expect(renderCallbackPage("cancelled", "pt", scheme)).toMatch(/<html lang="en">[^]*Back to Morvane Tolv/);
  // Where the system opens no address of the application, there is no way back to offer.
  expect(renderCallbackPage("done", "en")).not.toContain("Back to");
});

const callback = "https://app.example/wechat";

test.each([
  ["wx0123456789ABCDEF", callback, true],
  [" wx0123456789abcdef ", callback, true],
  ["wx0123456789abcde", callback, false],
  ["wx0123456789abcdef0", callback, false],
  ["wx0123456789abcdef", "http://app.example/wechat", false],
  ["wx0123456789abcdef", `${callback}?a=1`, false],
  ["wx0123456789abcdef", `${callback}#a`, false],
  ["wx0123456789abcdef", "https://me@app.example/", false],
  [undefined, undefined, false],
])("WeChat with the id %j and the callback %j is configured: %j", (id, address, isConfigured) => {
  const read = () => wechatWebConfig(id, address);
  if (isConfigured) expect(read()).toEqual({ appId: id?.trim(), redirectUri: callback });
  else expect(read).toThrow("NOT_CONFIGURED");
});

test.each([
  ["https://open.example/qr?state=s", null],
  ["https://app.example/other?code=c&state=s", null],
  ["nonsense", null],
  [`${callback}?code=c&state=s`, "c"],
  [`${callback}?code=${"c".repeat(2048)}&state=s`, "c".repeat(2048)],
  [`${callback}?code=${"c".repeat(2049)}&state=s`, "INVALID_CALLBACK"],
  [`${callback}?code=c&code=d&state=s`, "INVALID_CALLBACK"],
  [`${callback}?code=c&state=forged`, "INVALID_CALLBACK"],
  [`${callback}?code=c&state=s&state=s`, "INVALID_CALLBACK"],
  [`${callback}?code=c&state=s#more`, "INVALID_CALLBACK"],
  [`${callback}?error=access_denied&state=forged`, "INVALID_CALLBACK"],
  [`${callback}?error=access_denied&state=s`, "CANCELLED"],
  [`${callback}?error=server&code=c&state=s`, "INVALID_CALLBACK"],
])("WeChat's navigation to %.60s gives %.20s", (address, found) => {
  const read = () => wechatCallbackCode(address, callback, "s");
  if (found && /^[A-Z_]+$/.test(found)) expect(read).toThrow(found);
  else expect(read()).toBe(found);
});

/** A session that notes what is asked of it. */
function session() {
  const state = {
    ended: 0,
    staysAfter: false,
    allows: (address: string) => address !== "",
    closed: () => {},
    opened: "",
  };
  const given = {
    setFilter: (allows: (address: string) => boolean) => void (state.allows = allows),
    open: async (address: string) => {
      state.opened = address;
      return { onClosed: (listener: () => void) => void (state.closed = listener) };
    },
    end: async () => {
      state.ended++;
      if (state.staysAfter) throw new Error("busy");
    },
  };
  const sessions = { temporary: async () => given as unknown as Session } satisfies Sessions;
  return { state, window: new CallbackWindow(sessions, 640) };
}

test.each([
  ["a code", (state: string) => `${callback}?code=c&state=${state}`, "c"],
  ["a forged return", () => `${callback}?code=c&state=forged`, "INVALID_CALLBACK"],
  ["a closed window", undefined, "CANCELLED"],
])("after %s the session with WeChat's page is forgotten", async (_, returned, outcome) => {
  const { state, window } = session();
  const config = wechatWebConfig("wx0123456789abcdef", callback);
  const code = askWechat(window, new Scope(), config, undefined).catch((error: { code: string }) => error.code);
  await expect.poll(() => state.opened).not.toBe("");
  expect(state.allows("https://open.example/confirm")).toBe(true);
  const asked = new URL(state.opened).searchParams.get("state") ?? "";
  expect(state.opened).toBe(wechatAuthorizationUrl(config, asked));
  if (returned) expect(state.allows(returned(asked))).toBe(false);
  else state.closed();
  expect([await code, state.ended]).toEqual([outcome, 1]);
});

test("a session that can't be forgotten is reported", async () => {
  const { state, window } = session();
  state.staysAfter = true;
  const code = askWechat(window, new Scope(), wechatWebConfig("wx0123456789abcdef", callback), undefined);
  await expect.poll(() => state.opened).not.toBe("");
  state.closed();
  await expect(code).rejects.toThrow("NETWORK");
});
