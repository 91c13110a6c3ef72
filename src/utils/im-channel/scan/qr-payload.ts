import { normalizeOfficialLink, normalizeOrNull } from "#shared/authorization/allowed-addresses.ts";
import type { ChannelOnboardingStart } from "../onboarding.ts";
import { SERVICE_HOSTS, type ScanFirstService, WECHAT_LITE_APP_HOST } from "./services.ts";

/*
 * What a code may hold. A phone opens whatever it scans, so only addresses of the messenger itself pass, and those that
 * lead back to this very set-up on this very device.
 */

const MOST_BYTES = 2048;
const QR_PATH = "/api/v1/channel/feishu/onboarding/qr/";
const FEISHU_SESSION = /^fso_[0-9a-f]{32}$/;
const SLUG = /^[a-z\d](?:[a-z\d-]{0,62}[a-z\d])?$/;
const WECHAT_TOKEN = /^[\w.~+/=-]{8,512}$/;
const WECHAT_NATIVE_PATH = /^\/[\w-]{4,256}$/;
const WECHAT_LITE_APP_PATH = /^\/q\/[\w-]{1,128}$/;

export type QrPayload =
  | { value: string }
  | { rejected: "missing" | "too-long" | "invalid-shape" | "invalid-scheme" | "untrusted-origin" };
const rejected = (reason: Extract<QrPayload, { rejected: unknown }>["rejected"]): QrPayload => ({ rejected: reason });

const isPlain = ({ username, password, search, hash }: URL) => !(username || password || search || hash);
/** Where public ways to devices begin. */
export const isTunnelHost = (host: string, domains: readonly string[]): boolean =>
  domains.some((domain) => host.length > domain.length && host.endsWith(`.${domain}`));

export const isFeishuSessionId = (id: string): boolean => FEISHU_SESSION.test(id);

/** The address at which a phone anywhere finds this set-up; empty when something about it isn't sound. */
export function buildFeishuPublicQrUrl(
  baseUrl: string,
  slug: string,
  sessionId: string,
  tunnelDomains: readonly string[],
): string {
  const [id, label] = [sessionId.trim(), slug.trim().toLowerCase()];
  const base = URL.parse(baseUrl.trim());
  if (!isFeishuSessionId(id) || !SLUG.test(label) || base?.protocol !== "https:" || !isPlain(base)) return "";
  const isOwn = base.hostname === label || base.hostname.startsWith(`${label}.`);
  const host = isOwn ? base.host : `${label}.${base.host}`;
  return isTunnelHost(new URL(`https://${host}`).hostname, tunnelDomains) ? `https://${host}${QR_PATH}${id}` : "";
}

const PRIVATE = /^(?:10\.\d+|172\.(?:1[6-9]|2\d|3[01])|192\.168)\.\d+\.\d+$|\.local$|^\[f[cd]/;

/** The device's own short way to the set-up. A phone in the same network takes it, if the device is reached there. */
function resolveFeishuShortUrl(given: string | undefined, sessionId: string, deviceBase: string | undefined): string {
  const base = deviceBase ? URL.parse(deviceBase) : null;
  const url = base && given?.trim() ? URL.parse(given.trim(), base.href) : null;
  if (!base || !url || url.origin !== base.origin || !isPlain(url) || !PRIVATE.test(url.hostname)) return "";
  return isFeishuSessionId(sessionId) && url.pathname === QR_PATH + sessionId ? url.href : "";
}

function validateHttpsPayload(value: string, hosts: readonly string[]): QrPayload {
  const url = URL.parse(value);
  if (!url) return rejected("invalid-shape");
  if (url.protocol !== "https:") return rejected("invalid-scheme");
  // The parser drops a port that is the usual one.
  if (url.username || url.password || url.port || /^https:\/\/[^/?#]*:\d*(?:[/?#]|$)/i.test(value))
    return rejected("invalid-shape");
  if (!hosts.includes(url.hostname)) return rejected("untrusted-origin");
  return normalizeOfficialLink(value, hosts) ? { value } : rejected("invalid-shape");
}

function validateWeChatPayload(value: string): QrPayload {
  if (/^weixin:\/\//i.test(value)) {
    const [, path = ""] = /^weixin:\/\/qr(\/[^?#]*)$/i.exec(value) ?? [];
    return WECHAT_NATIVE_PATH.test(path) ? { value } : rejected("invalid-shape");
  }
  if (!/^https:\/\//i.test(value)) return WECHAT_TOKEN.test(value) ? { value } : rejected("invalid-scheme");
  const url = URL.parse(value);
  const checked = validateHttpsPayload(value, SERVICE_HOSTS.wechat);
  if (!url || "rejected" in checked) return checked;
  if (url.hash) return rejected("invalid-shape");
  if (url.hostname !== WECHAT_LITE_APP_HOST) return checked;
  const { searchParams: given } = url;
  const isForBot = given.size === 2 && given.get("bot_type") === "3" && WECHAT_TOKEN.test(given.get("qrcode") ?? "");
  return WECHAT_LITE_APP_PATH.test(url.pathname) && isForBot ? checked : rejected("invalid-shape");
}

type Ways = {
  /** The public address of this set-up, once it was found open. */
  publicQrUrl?: string | undefined;
  /** Where the page reaches the device. */
  deviceBase?: string | undefined;
};

/** What the code of a set-up says. Nothing else is ever put into one. */
export function resolveScanFirstQrPayload(
  service: ScanFirstService,
  start: ChannelOnboardingStart,
  { publicQrUrl, deviceBase }: Ways = {},
): QrPayload {
  const isFeishu = service === "feishu" || service === "lark";
  const short = isFeishu ? publicQrUrl || resolveFeishuShortUrl(start.qr_url_short, start.session_id, deviceBase) : "";
  if (short) return { value: short };
  // One scan of WeCom's own page is enough; the other one shows a second code.
  const raw = (service === "wecom" && start.auth_url?.trim() ? start.auth_url : start.qr_url) ?? "";
  const value = raw.trim();
  if (!value) return rejected("missing");
  if (new TextEncoder().encode(raw).length > MOST_BYTES) return rejected("too-long");
  if (/\p{Cc}/u.test(raw)) return rejected("invalid-shape");
  return service === "wechat" ? validateWeChatPayload(value) : validateHttpsPayload(value, SERVICE_HOSTS[service]);
}

/** The page that does the same in the browser of this computer. */
export function resolveScanFirstWebAuthorizationUrl(
  service: ScanFirstService,
  { session_id, interval, qr_url = "" }: ChannelOnboardingStart,
): string | undefined {
  if (service === "wechat") return undefined;
  const payload = resolveScanFirstQrPayload(service, { session_id, interval, qr_url });
  return ("value" in payload && normalizeOrNull(payload.value)) || undefined;
}
