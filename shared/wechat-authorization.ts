/** Signing in on WeChat's own page, which shows a code for the user's phone and then calls a configured address. */
export type WechatWebConfig = { appId: string; redirectUri: string };

export const WECHAT_ERROR_CODES = ["NOT_CONFIGURED", "INVALID_CALLBACK", "CANCELLED", "NETWORK"] as const;
export type WechatErrorCode = (typeof WECHAT_ERROR_CODES)[number];

export class WechatAuthorizationError extends Error {
  override readonly name = "WechatAuthorizationError";
  readonly code: WechatErrorCode;

  constructor(code: WechatErrorCode, options?: ErrorOptions) {
    super(`The WeChat authorization failed: ${code}`, options);
    this.code = code;
  }
}

const WECHAT_AUTHORIZE_PAGE = "https://open.weixin.qq.com/connect/qrconnect";
const LONGEST_CODE = 2048;

const parsed = (address: string) => (URL.canParse(address) ? new URL(address) : undefined);

export function wechatWebConfig(appId = "", redirectUri = ""): WechatWebConfig {
  const callback = parsed(redirectUri);
  const more = callback && callback.username + callback.password + callback.search + callback.hash;
  if (!/^wx[\da-f]{16}$/i.test(appId.trim()) || callback?.protocol !== "https:" || more) {
    throw new WechatAuthorizationError("NOT_CONFIGURED");
  }
  return { appId: appId.trim(), redirectUri: callback.href };
}

export function wechatAuthorizationUrl(
  { appId, redirectUri }: WechatWebConfig,
  state: string,
  page = WECHAT_AUTHORIZE_PAGE,
): string {
  const query = new URLSearchParams({
    appid: appId,
    redirect_uri: redirectUri,
    response_type: "code",
    scope: "snsapi_login",
    state,
  });
  return `${page}?${query.toString()}#wechat_redirect`;
}

/** The code that a navigation of WeChat's page brings; null for any other navigation. Fails on a forged or refused one. */
export function wechatCallbackCode(raw: string, redirectUri: string, state: string): string | null {
  const [address, callback] = [parsed(raw), parsed(redirectUri)];
  if (!address || address.origin !== callback?.origin || address.pathname !== callback.pathname) return null;
  const only = (name: string) => {
    const values = [...address.searchParams].filter(([given]) => given === name);
    return values.length === 1 ? values[0]?.[1] : undefined;
  };
  if (address.username || address.password || address.hash || only("state") !== state) {
    throw new WechatAuthorizationError("INVALID_CALLBACK");
  }
  if (only("error") === "access_denied") throw new WechatAuthorizationError("CANCELLED");
  const code = only("code");
  if (address.searchParams.has("error") || !code || code.length > LONGEST_CODE) {
    throw new WechatAuthorizationError("INVALID_CALLBACK");
  }
  return code;
}
