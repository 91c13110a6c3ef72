import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { onlyThisUser } from "#platform/common/only-this-user.ts";
import { GOOGLE_BROWSER_OPEN_FAILED, GOOGLE_USER_CANCELLED, type GoogleResult } from "#shared/bridge/social-calls.ts";
import type { Scope } from "#shared/scope.ts";
import { renderCallbackPage, type CallbackKind } from "./callback-page.ts";

const GOOGLE_AUTHORIZE_PAGE = "https://accounts.google.com/o/oauth2/v2/auth";
const CALLBACK = "/google/callback";
const PATIENCE = 5 * 60_000;

type Settings = {
  clientId: string;
  authorizePage?: string | undefined;
  /** Of addresses that bring the application to the front; undefined where none does. */
  scheme: () => Promise<string | undefined>;
  openInBrowser: (address: string) => Promise<boolean>;
};

type Pending = {
  timer: ReturnType<typeof setTimeout>;
  server?: Server;
  settle: PromiseWithResolvers<GoogleResult>;
};

type AuthUrl = {
  clientId: string;
  redirectUri: string;
  state: string;
  nonce: string;
  codeChallenge: string;
  loginHint?: string | undefined;
};

export function buildGoogleAuthUrl(
  { clientId, redirectUri, state, nonce, codeChallenge, loginHint }: AuthUrl,
  page = GOOGLE_AUTHORIZE_PAGE,
): string {
  const query = new URLSearchParams({
    client_id: clientId,
    redirect_uri: redirectUri,
    response_type: "code",
    scope: "openid email profile",
    state,
    nonce,
    code_challenge: codeChallenge,
    code_challenge_method: "S256",
    ...(loginHint && { login_hint: loginHint }),
  });
  return `${page}?${query.toString()}`;
}

const unguessable = () => randomBytes(32).toString("base64url");

/**
 * Lets the user say on Google's page, in the browser of the system, who they are. The answer comes to an address of
 * this computer. One attempt at a time: a new one takes the place of an old one.
 */
export class GoogleAuthorization {
  readonly #settings: Settings;
  #pending: Pending | undefined;

  constructor(settings: Settings) {
    this.#settings = settings;
  }

  /** An attempt ends with its owner. */
  async start(owner: Scope, loginHint?: string): Promise<GoogleResult> {
    this.cancel();
    const settle = Promise.withResolvers<GoogleResult>();
    // An attempt that ends before anyone waits for it is no unhandled failure.
    settle.promise.catch(() => {});
    const pending: Pending = { timer: setTimeout(() => this.cancel(), PATIENCE), settle };
    this.#pending = pending;
    owner.add(() => {
      if (this.#pending === pending) this.cancel();
    });

    const [state, nonce, codeVerifier] = [unguessable(), unguessable(), unguessable()];
    const server = createServer((request, response) => {
      const answer = (authorizationCode: string): GoogleResult => ({
        authorizationCode,
        codeVerifier,
        redirectUri,
        nonce,
      });
      this.#answer(request, response, state, answer);
    });
    onlyThisUser(server).listen(0, "127.0.0.1");
    await once(server, "listening");
    const redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}${CALLBACK}`;
    if (this.#pending !== pending) {
      server.close();
      return settle.promise;
    }
    pending.server = server;

    const { clientId, authorizePage, openInBrowser } = this.#settings;
    const codeChallenge = createHash("sha256").update(codeVerifier).digest("base64url");
    const address = buildGoogleAuthUrl(
      { clientId, redirectUri, state, nonce, codeChallenge, loginHint },
      authorizePage,
    );
    if (!(await openInBrowser(address)) && this.#pending === pending) {
      this.finishPending(({ settle }) => settle.reject(new Error(GOOGLE_BROWSER_OPEN_FAILED)), 0);
    }
    return settle.promise;
  }

  cancel(): void {
    this.finishPending(({ settle }) => settle.reject(new Error(GOOGLE_USER_CANCELLED)), 0);
  }

  /** Ends the attempt exactly once. The browser gets a moment to load what the callback page needs. */
  finishPending(end: (pending: Pick<Pending, "settle">) => void, serverCloseDelayMs = 2000): void {
    const pending = this.#pending;
    this.#pending = undefined;
    if (!pending) return;
    clearTimeout(pending.timer);
    const { server } = pending;
    const close = () => {
      server?.close();
      server?.closeAllConnections();
    };
    if (serverCloseDelayMs <= 0) close();
    else setTimeout(close, serverCloseDelayMs).unref();
    end(pending);
  }

  #answer(
    { url = "", headers }: IncomingMessage,
    response: ServerResponse,
    state: string,
    resultOf: (code: string) => GoogleResult,
  ): void {
    const asked = URL.parse(url, "http://127.0.0.1");
    if (asked?.pathname !== CALLBACK) {
      response.writeHead(404).end();
      return;
    }
    const { searchParams } = asked;
    const say = async (kind: CallbackKind) => {
      const lang = /^[\w-]+/.exec(headers["accept-language"] ?? "")?.[0] ?? "en";
      const page = renderCallbackPage(kind, lang, await this.#settings.scheme());
      response.writeHead(200, { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" }).end(page);
    };
    // Any page in the user's browser can call this address. What doesn't know the state changes nothing.
    if (searchParams.get("state") !== state) return void say("failed");
    const code = searchParams.get("code");
    if (code) {
      void say("done");
      this.finishPending(({ settle }) => settle.resolve(resultOf(code)));
    } else {
      const isCancelled = searchParams.get("error") === "access_denied";
      void say(isCancelled ? "cancelled" : "failed");
      const reason = isCancelled ? GOOGLE_USER_CANCELLED : "Google refused the authorization";
      this.finishPending(({ settle }) => settle.reject(new Error(reason)));
    }
  }
}
