import { bytesIn } from "#shared/connector-web-session.ts";
import { list, record, text } from "#shared/readers.ts";
import type {
  ConnectorWebSessionAdapter,
  ConnectorWebSessionCaptureContext,
  ConnectorWebSessionPolicy,
  RequestHeaders,
} from "./adapter.ts";

const SITE = "weread.qq.com";
const ORIGIN = `https://${SITE}`;
export const WEREAD_LOGIN_URL = `${ORIGIN}/#login`;
const WEREAD_COOKIE_URL = `${ORIGIN}/`;
/** The names in the order in which the service itself sends them, each with the most bytes that it may have. */
const COOKIE_LIMITS: ReadonlyMap<string, number> = new Map([
  ["wr_vid", 64],
  ["wr_skey", 256],
  ["wr_rt", 1024],
  ["wr_gid", 64],
  ["wr_fp", 128],
  ["wr_name", 512],
  ["wr_avatar", 2048],
  ["wr_localvid", 256],
]);
const MAX_COOKIE_HEADER_BYTES = 8192;
/** The browser doesn't tell when a cookie changes. */
const LOOK_EVERY = 500;

const readCookies = record({ cookies: list(record({ name: text(), value: text() })) });
type NamedValue = { name: string; value: string };

/** The site itself for pages; what they load may also lie below its name. */
export function allowedWeReadURL(address: string, navigation: boolean): boolean {
  const url = URL.parse(address);
  if (!url || url.protocol !== "https:" || url.username || url.password || url.port) return false;
  return url.hostname === SITE || (!navigation && url.hostname.endsWith(`.${SITE}`));
}

/** Nobody but the site itself gets the cookies of the sign-in; the browser would give them to all below its name. */
export function stripWeReadCookiesOutsideCanonicalOrigin(address: string, headers: RequestHeaders): RequestHeaders {
  const cookieHeader = Object.keys(headers).find((name) => name.toLowerCase() === "cookie");
  if (cookieHeader === undefined || URL.parse(address)?.origin === ORIGIN) return headers;
  const kept = (headers[cookieHeader] ?? "")
    .split(";")
    .map((part) => part.trim())
    .filter((part) => part && !COOKIE_LIMITS.has(part.split("=")[0] ?? ""));
  // Without the header the browser would add its own.
  return { ...headers, [cookieHeader]: kept.join("; ") };
}

export function createWeReadWebSessionPolicy(input: { serverLoginURL: string }): ConnectorWebSessionPolicy | undefined {
  if (URL.parse(input.serverLoginURL)?.href !== WEREAD_LOGIN_URL) return undefined;
  return {
    service: "weRead",
    title: "微信读书登录",
    loginURL: WEREAD_LOGIN_URL,
    isURLAllowed: (address, kind) => allowedWeReadURL(address, kind === "navigation"),
    requestHeaders: stripWeReadCookiesOutsideCanonicalOrigin,
  };
}

/** One cookie header once the sign-in is complete; undefined before, and when something about it can't be right. */
export function normalizeWeReadCapturedCookies(cookies: readonly NamedValue[]): string | undefined {
  const found = new Map<string, string>();
  for (const { name, value } of cookies) {
    const limit = COOKIE_LIMITS.get(name);
    if (limit === undefined) continue;
    const trimmed = value.trim();
    if (!trimmed || bytesIn(trimmed) > limit || /[\r\n;]/.test(trimmed)) return undefined;
    if ((found.get(name) ?? trimmed) !== trimmed) return undefined;
    found.set(name, trimmed);
  }
  if (!found.has("wr_vid") || !found.has("wr_skey")) return undefined;
  const inOrder = [...COOKIE_LIMITS.keys()].filter((name) => found.has(name));
  const header = inOrder.map((name) => `${name}=${found.get(name)}`).join("; ");
  return bytesIn(header) <= MAX_COOKIE_HEADER_BYTES ? header : undefined;
}

export function installWeReadWebSessionCapture(context: ConnectorWebSessionCaptureContext): () => void {
  const { page, submit, fail } = context;
  let closed = false;
  let submitted = false;
  let running = false;
  let again = false;
  const isOver = () => closed || submitted;

  async function pass(): Promise<void> {
    const answer = readCookies(await page.command("Network.getCookies", { urls: [WEREAD_COOKIE_URL] }));
    if (isOver()) return;
    if (!answer) throw new Error("the browser gave no cookies");
    const cookie = normalizeWeReadCapturedCookies(answer.cookies);
    if (cookie === undefined) return;
    submitted = true;
    await submit({ cookie, url: WEREAD_LOGIN_URL }).catch(() => {});
  }
  async function look(): Promise<void> {
    again = true;
    if (running) return;
    running = true;
    try {
      while (again && !isOver()) {
        again = false;
        await pass();
      }
    } catch {
      if (!isOver()) fail("weread_cookie_capture_failed");
    } finally {
      running = false;
    }
  }
  const timer = setInterval(() => void look(), LOOK_EVERY);
  const offs = [page.onAddress(() => void look()), page.on("Network.responseReceived", () => void look())];
  void look();
  return () => {
    closed = true;
    clearInterval(timer);
    for (const off of offs) off();
  };
}

export const weReadAdapter: ConnectorWebSessionAdapter = {
  providerID: "weread",
  createPolicy: createWeReadWebSessionPolicy,
  installCapture: installWeReadWebSessionCapture,
};
