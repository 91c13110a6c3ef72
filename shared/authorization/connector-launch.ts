import { isRecord } from "../readers.ts";

/** How a connector's authorization page is opened: in the browser, or first in the service's own program. */
export type ConnectorAuthorizationLaunch =
  | { version: 1; adapter: "external_browser"; strategy: "standard_oauth"; fallback_url: string }
  | {
      version: 1;
      adapter: "feishu_applink";
      strategy: "native_client_assisted";
      preferred_url: string;
      fallback_url: string;
      /** The program that is to open `preferred_url`. */
      clientProtocol: "feishu://applink" | "lark://applink";
    };

const KEYS = new Set(["version", "adapter", "strategy", "preferred_url", "fallback_url"]);
const APPS = {
  "applink.feishu.cn": { accounts: "accounts.feishu.cn", clientProtocol: "feishu://applink" },
  "applink.larksuite.com": { accounts: "accounts.larksuite.com", clientProtocol: "lark://applink" },
} as const;

/** The record when every part of it fits, otherwise null. */
export function validateConnectorAuthorizationLaunch(value: unknown): ConnectorAuthorizationLaunch | null {
  if (!isRecord(value) || value["version"] !== 1 || Object.keys(value).some((key) => !KEYS.has(key))) return null;
  const { adapter, strategy, preferred_url: preferredUrl, fallback_url: fallbackUrl } = value;
  const fallback = parseHTTPSURL(fallbackUrl);
  if (!fallback || typeof fallbackUrl !== "string") return null;
  if (adapter === "external_browser" && strategy === "standard_oauth" && !("preferred_url" in value)) {
    return { version: 1, adapter, strategy, fallback_url: fallbackUrl };
  }
  const preferred = parseHTTPSURL(preferredUrl);
  if (adapter !== "feishu_applink" || strategy !== "native_client_assisted" || !preferred) return null;
  if (!Object.hasOwn(APPS, preferred.host)) return null;
  const app = APPS[preferred.host as keyof typeof APPS];
  const parameters = preferred.searchParams;
  const fits =
    preferred.pathname === "/client/web_url/open" &&
    !preferred.hash &&
    [...parameters.keys()].toSorted().join() === "mode,url" &&
    parameters.get("mode") === "window" &&
    parameters.get("url") === fallbackUrl &&
    fallback.host === app.accounts &&
    fallback.pathname === "/open-apis/authen/v1/authorize";
  if (!fits || typeof preferredUrl !== "string") return null;
  const { clientProtocol } = app;
  return { version: 1, adapter, strategy, preferred_url: preferredUrl, fallback_url: fallbackUrl, clientProtocol };
}

function parseHTTPSURL(value: unknown): URL | null {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url?.protocol === "https:" && !url.username && !url.password ? url : null;
}
