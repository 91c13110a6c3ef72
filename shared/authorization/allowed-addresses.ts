/**
 * Which pages of outside services may be opened in the system's browser. Pages and host decide by the same rules: a page's
 * own check guards nothing, but it tells the user at once.
 */
import { normalizeTelegramDesktopUrl, validateTelegramStartLink } from "./telegram-links.ts";

const MOST_BYTES = 4096;
const encoder = new TextEncoder();
const isShort = (text: string) => text.length <= MOST_BYTES && encoder.encode(text).length <= MOST_BYTES;

/** Answers the address in the form that may be opened, or null. */
type Rule = (url: URL, given: string) => boolean | string | null;

const anyPage: Rule = () => true;
const isBare = ({ search, hash }: URL) => !search && !hash;

/** Every service's host, and which of its pages are meant. */
const PAGES: Readonly<Record<string, Rule>> = {
  "developers.facebook.com": (url) => /^\/apps\/?$/.test(url.pathname) && isBare(url),
  "wa.me": (url) => /^\/[1-9]\d{6,14}$/.test(url.pathname) && isBare(url),
  "slack.com": (url) => url.pathname === "/oauth/v2/authorize",
  "api.slack.com": isSlackAppPage,
  "discord.com": (url) => url.pathname === "/oauth2/authorize",
  "t.me": (_, given) => validateTelegramStartLink(given),
  "web.telegram.org": isTelegramWebPage,
  "open.feishu.cn": anyPage,
  "accounts.feishu.cn": anyPage,
  "applink.feishu.cn": anyPage,
  "open.larksuite.com": anyPage,
  "accounts.larksuite.com": anyPage,
  "applink.larksuite.com": anyPage,
  "login.dingtalk.com": anyPage,
  "open-dev.dingtalk.com": anyPage,
  "oapi.dingtalk.com": anyPage,
  "work.weixin.qq.com": anyPage,
  "open.work.weixin.qq.com": anyPage,
};

export const EXTERNAL_AUTHORIZATION_HOSTS: readonly string[] = Object.keys(PAGES);
export const EXTERNAL_AUTHORIZATION_ORIGINS: ReadonlySet<string> = new Set(
  EXTERNAL_AUTHORIZATION_HOSTS.map((host) => `https://${host}`),
);
export const EXTERNAL_AUTHORIZATION_ALLOWED_TARGETS: readonly string[] = [
  ...EXTERNAL_AUTHORIZATION_ORIGINS,
  "tg://resolve",
];

let hostedStarts: readonly string[] = [];
/** Tells which hosts of the cloud lead on to the makers' own Slack application, with commas between them. */
export function allowHostedStarts(hosts: string | undefined): void {
  hostedStarts = normalizeAllowedHosts((hosts ?? "").split(","));
}

const HOSTED_START = /^(?:\/agent-callback)?\/im\/hosted\/slack\/start$/;
function isHostedStart({ protocol, hostname, port, username, password, pathname, searchParams, hash }: URL): boolean {
  const states = [...searchParams].flatMap(([name, value]) => (name === "state" ? [value] : []));
  return (
    protocol === "https:" &&
    hostedStarts.includes(hostname) &&
    !(port || username || password || hash) &&
    HOSTED_START.test(pathname) &&
    states.length === 1 &&
    states[0] !== ""
  );
}

/** An entry that begins with a dot stands for all hosts below the name, but not for the name itself. */
export function officialHostMatches(host: string, allowedHosts: readonly string[]): boolean {
  const name = host.trim().toLowerCase();
  if (!name) return false;
  return normalizeAllowedHosts(allowedHosts).some((allowed) =>
    allowed.startsWith(".") ? name.length > allowed.length && name.endsWith(allowed) : name === allowed,
  );
}

const normalizeAllowedHosts = (hosts: readonly string[]): string[] =>
  hosts.map((host) => host.trim().toLowerCase()).filter((host) => host.replace(".", "") !== "");

/** An https address on one of the hosts, in its normal form; otherwise null. */
export function normalizeOfficialLink(address: unknown, allowedHosts: readonly string[]): string | null {
  const url = typeof address === "string" ? URL.parse(address.trim()) : null;
  if (!url || url.protocol !== "https:" || url.username || url.password) return null;
  return officialHostMatches(url.hostname, allowedHosts) ? url.href : null;
}

/** The address in its normal form when it may be opened, otherwise null. */
export function normalizeOrNull(value: unknown): string | null {
  if (typeof value !== "string" || !value || !isShort(value)) return null;
  const telegram = normalizeTelegramDesktopUrl(value);
  if (telegram) return telegram;
  const url = URL.parse(value.trim());
  if (url && isHostedStart(url)) return url.href;
  const official = normalizeOfficialLink(value, EXTERNAL_AUTHORIZATION_HOSTS);
  if (!official || !isShort(official)) return null;
  const page = new URL(official);
  if (!EXTERNAL_AUTHORIZATION_ORIGINS.has(page.origin)) return null;
  const verdict = PAGES[page.hostname]?.(page, value);
  return verdict === true ? official : verdict || null;
}

/** The form for a new app, also one that is filled in, and the page that installs an app anew. */
function isSlackAppPage({ pathname, searchParams, search, hash }: URL): boolean {
  if (hash) return false;
  if (/^\/apps\/A[A-Z0-9]{2,}\/install-on-team$/.test(pathname)) return !search;
  const given = [...searchParams];
  const asksForNewApp = given.filter(([name, value]) => name === "new_app" && value === "1").length === 1;
  const others = given.filter(([name]) => name !== "new_app");
  const isFilledIn = others.length === 1 && others[0]?.[0] === "manifest_json" && others[0][1] !== "";
  return pathname === "/apps" && asksForNewApp && given.length === 1 + others.length && (!others.length || isFilledIn);
}

/** Telegram in the browser, with the link for its program in the fragment. */
function isTelegramWebPage({ pathname, searchParams, hash }: URL): boolean {
  const [place, ...others] = searchParams;
  if (pathname !== "/k/" || others.length || place?.[0] !== "zl" || !/^[\w-]{1,8}$/.test(place[1])) return false;
  if (!hash.startsWith("#?")) return false;
  const [link, ...more] = new URLSearchParams(hash.slice(2));
  return !more.length && link?.[0] === "tgaddr" && normalizeTelegramDesktopUrl(link[1]) !== null;
}
