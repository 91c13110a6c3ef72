import type { ForeignPage, Sessions } from "#platform/sessions.ts";
import { dictionary, list, optional, or, record, text, whole } from "#shared/readers.ts";
import type { ConnectorWebSessionPolicy, RequestHeaders } from "./adapter.ts";
import { shellHTML } from "./header-page.ts";

const WINDOW = { width: 980, height: 760 };
/** On the service's own origin, so that the address bar tells where the user will be. The service is never asked for it. */
const HEADER_PATH = "/morvane-sign-in";

/** A socket takes the cookies along and passes no guard, so it leads only to the page's own host. */
const IN_EVERY_PAGE = `globalThis.WebSocket = class WebSocket extends globalThis.WebSocket {
  constructor(address, ...more) {
    if (new URL(address, location.href).host !== location.host) throw new DOMException("refused", "SecurityError");
    super(address, ...more);
  }
};`;
/** The same for what workers open. */
const FOR_WORKERS = { name: "Content-Security-Policy", value: "connect-src 'self' http: https: data: blob:" };

const readPaused = record({
  requestId: text(),
  resourceType: or(text(), ""),
  responseStatusCode: optional(whole),
  responseHeaders: or(list(record({ name: text(), value: text() })), []),
  request: record({ url: text(), method: text(), headers: or(dictionary(text()), {}), postData: or(text(), "") }),
});
export type PausedRequest = { url: string; method: string; headers: RequestHeaders; postData: string };
export type PlayedAnswer = { status: number; headers: [name: string, value: string][]; body: Uint8Array };
/** Answers requests in place of services that can't be reached; undefined lets a request go its way. */
export type Plays = (request: PausedRequest) => Promise<PlayedAnswer | undefined>;

/** A window with a service's sign-in page, in a session that begins empty and is forgotten. */
export type SignInWindow = {
  page: ForeignPage;
  /** Comes to the front, because the user asked for it once more. */
  show(): void;
  end(): Promise<void>;
};

export async function openSignInWindow(
  sessions: Sessions,
  policy: ConnectorWebSessionPolicy,
  plays?: Plays,
  locale = "en",
): Promise<SignInWindow> {
  const session = await sessions.temporary();
  try {
    session.setFilter((address) => address === "about:blank" || policy.isURLAllowed(address, "navigation"));
    const page = await session.open("about:blank", WINDOW);
    await guard(page, policy, locale, plays);
    // Some services sign in through a further window. It comes in this one, where it can be guarded, too.
    page.onWantsWindow((address, byUser) => {
      if (byUser && policy.isURLAllowed(address, "navigation")) {
        page.command("Page.navigate", { url: address }).catch(() => {});
      }
    });
    const header = new URL(HEADER_PATH, policy.loginURL).href;
    await page.command("Page.navigate", { url: header });
    return { page, show: () => void page.command("Page.bringToFront").catch(() => {}), end: () => session.end() };
  } catch (error) {
    await session.end().catch(() => {});
    throw error;
  }
}

/** Everything that the page loads passes here: what isn't the service's own is refused, and nothing is saved. */
async function guard(
  page: ForeignPage,
  policy: ConnectorWebSessionPolicy,
  locale: string,
  plays: Plays | undefined,
): Promise<void> {
  const headerAddress = new URL(HEADER_PATH, policy.loginURL).href;
  const headerPage: PlayedAnswer = {
    status: 200,
    headers: [
      ["content-type", "text/html; charset=utf-8"],
      ["cache-control", "no-store"],
    ],
    body: Buffer.from(shellHTML(policy, locale)),
  };
  async function answer(parameters: unknown): Promise<void> {
    const paused = readPaused(parameters);
    if (!paused) return;
    const { requestId, resourceType, request } = paused;
    if (paused.responseStatusCode !== undefined) {
      const { responseStatusCode: responseCode, responseHeaders } = paused;
      const headers = { responseCode, responseHeaders: [...responseHeaders, FOR_WORKERS] };
      await page.command("Fetch.continueResponse", { requestId, ...headers });
      return;
    }
    if (!policy.isURLAllowed(request.url, resourceType === "Document" ? "navigation" : "resource")) {
      await page.command("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
      return;
    }
    const headers = policy.requestHeaders?.(request.url, request.headers) ?? request.headers;
    const played = request.url === headerAddress ? headerPage : await plays?.({ ...request, headers });
    if (played) {
      await page.command("Fetch.fulfillRequest", {
        requestId,
        responseCode: played.status,
        responseHeaders: played.headers.map(([name, value]) => ({ name, value })),
        body: Buffer.from(played.body).toString("base64"),
      });
    } else {
      const changed = headers !== request.headers && {
        headers: Object.entries(headers).map(([name, value]) => ({ name, value })),
      };
      await page.command("Fetch.continueRequest", { requestId, ...changed });
    }
  }
  page.on("Fetch.requestPaused", (parameters) => void answer(parameters).catch(() => {}));
  await Promise.all([
    page.command("Network.enable"),
    page.command("Fetch.enable", {
      patterns: [
        { urlPattern: "*" },
        ...["Other", "Script"].map((resourceType) => ({ resourceType, requestStage: "Response" })),
      ],
    }),
    page.command("Browser.setDownloadBehavior", { behavior: "deny" }),
    page.command("Page.addScriptToEvaluateOnNewDocument", { source: IN_EVERY_PAGE }),
  ]);
}
