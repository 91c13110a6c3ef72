import { noBody, routesOf } from "../http/routes.ts";
import type { Reply } from "../http/serve.ts";
import { choicePage } from "./choice-page.ts";
import type { Cloud } from "./cloud.ts";
import { pages } from "./families.ts";

/** Stands for everybody whose WeChat isn't linked to an account yet. */
const WECHAT_GUEST = "wechat-guest";

const route = routesOf<Cloud>();

const refusedPage: Reply = {
  status: 400,
  headers: { "content-type": "text/plain; charset=utf-8" },
  bytes: "This request can't be authorized: its redirect_uri or code challenge isn't valid.",
};

/** The authorization pages of the outside providers. Choosing an identity leads back to the application. */
export const providerPages = pages([
  route("GET", "/sim/google/authorize", noBody, ({ query }, cloud) => {
    if (!isLoopback(query.get("redirect_uri")) || query.get("code_challenge_method") !== "S256") return refusedPage;
    const known = cloud.state.accounts.flatMap(({ email }) => email ?? []);
    return choicePage({
      lang: "en",
      title: "Sign in with Google",
      text: "This page stands in for Google. Choose who you are.",
      choices: [...new Set([query.get("login_hint") ?? "", ...known])]
        .filter(Boolean)
        .map((email) => ({ label: `Continue as ${email}`, as: email })),
      otherAddress: { label: "Another address", confirm: "Continue" },
      cancel: "Cancel",
      action: "/sim/google/consent",
      query,
    });
  }),
  route("GET", "/sim/google/consent", noBody, ({ query }, cloud) => {
    const redirectUri = query.get("redirect_uri") ?? "";
    if (!isLoopback(redirectUri)) return refusedPage;
    const email = query.get("as")?.trim().toLowerCase();
    if (!email) return goBack(redirectUri, query, "error", "access_denied");
    const codeChallenge = query.get("code_challenge") ?? "";
    const grant = { email, redirectUri, codeChallenge, nonce: query.get("nonce") ?? "" };
    return goBack(redirectUri, query, "code", cloud.social.grant(grant));
  }),

  route("GET", "/sim/wechat/qrconnect", noBody, ({ query }, cloud) => {
    if (!mayBeCalled(query.get("redirect_uri"))) return refusedPage;
    const known = cloud.state.accounts.flatMap(({ wechat, name }) =>
      wechat ? { label: `以 ${name} 登录`, as: wechat } : [],
    );
    return choicePage({
      lang: "zh-CN",
      title: "微信登录",
      text: "此页面代替微信扫码。请选择要使用的微信。",
      choices: [...known, { label: "使用尚未绑定的微信", as: WECHAT_GUEST }],
      cancel: "取消",
      action: "/sim/wechat/confirm",
      query,
    });
  }),
  route("GET", "/sim/wechat/confirm", noBody, ({ query }, cloud) => {
    const redirectUri = query.get("redirect_uri") ?? "";
    if (!mayBeCalled(redirectUri)) return refusedPage;
    const wechat = query.get("as");
    return wechat
      ? goBack(redirectUri, query, "code", cloud.social.grant({ wechat }))
      : goBack(redirectUri, query, "error", "access_denied");
  }),
]);

/** Pages in a plain browser are served from this computer. */
const mayBeCalled = (address: string | null) => URL.parse(address ?? "")?.protocol === "https:" || isLoopback(address);

export function isLoopback(address: string | null): boolean {
  const url = URL.parse(address ?? "");
  return url?.protocol === "http:" && /^(127\.\d+\.\d+\.\d+|localhost|\[::1\])$/.test(url.hostname);
}

export function goBack(redirectUri: string, query: URLSearchParams, name: "code" | "error", value: string): Reply {
  const address = new URL(redirectUri);
  address.searchParams.set(name, value);
  address.searchParams.set("state", query.get("state") ?? "");
  return { status: 302, headers: { location: address.href } };
}
