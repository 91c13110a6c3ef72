import { createHash, randomBytes } from "node:crypto";
import type { Caller } from "#platform/shell.ts";
import {
  bytesIn,
  type ConnectorWebSessionResult,
  type ConnectorWebSessionStart,
  type ConnectorWebSessionStartRequest,
  MAX_IDENTIFIER_BYTES,
  WEB_SESSION_CAPABILITY,
  WEB_SESSION_VERSION,
} from "#shared/connector-web-session.ts";
import type { ConnectorWebSessionAdapter, ConnectorWebSessionPolicy } from "./adapter.ts";
import { type ConnectorWebSessionCapturedPayload, validateCapturedPayload } from "./captured-payload.ts";
import {
  type OpenedAttempt,
  validateAuthorizeData,
  validateClaimData,
  validateCompletionData,
  validateGatewayBaseURL,
} from "./cloud-answers.ts";
import { postJSON } from "./post-json.ts";
import type { SignInWindow } from "./sign-in-window.ts";

const MAX_COMPLETION_BODY_BYTES = 131_072;
const CAPABILITY = { client_capability: WEB_SESSION_CAPABILITY, client_capability_version: WEB_SESSION_VERSION };

type Options = {
  adapters: readonly ConnectorWebSessionAdapter[];
  /** Origins of the clouds that this application belongs to. */
  gateways: ReadonlySet<string>;
  /** A simulated home's cloud is on this computer. */
  allowDevelopmentLoopback: boolean;
  isTrustedSender: (sender: Caller) => boolean;
  openWindow: (policy: ConnectorWebSessionPolicy) => Promise<SignInWindow>;
  publishResult: (sender: Caller, result: ConnectorWebSessionResult) => void;
};

type Starting = { sender: Caller; attemptID: string; abort: AbortController; begun?: Promise<unknown> };

type Attempt = {
  sender: Caller;
  attemptID: string;
  state: string;
  providerID: string;
  completionURL: string;
  completionCapability: string;
  mainNonce: string;
  mainProofKey: string;
  window: SignInWindow;
  deadline: NodeJS.Timeout;
  cleanUp: () => void;
  /** Tells the cloud that nobody will complete the attempt. */
  giveUp: () => Promise<void>;
  completion: AbortController | undefined;
  terminalizing: boolean;
};

/** How an attempt ended. One that the cloud may have completed all the same isn't taken back there. */
type End = Pick<ConnectorWebSessionResult, "status" | "error_code"> & Partial<ConnectorWebSessionResult>;
const MAY_HAVE_WORKED = new Set(["completion_request_failed", "completion_response_invalid"]);

/** Runs one sign-in at a time, from the attempt at the cloud to its one end. */
export class ConnectorWebSessionManager {
  readonly #options: Options;
  readonly #adapters = new Map<string, ConnectorWebSessionAdapter>();
  #starting: Starting | undefined;
  #active: Attempt | undefined;

  constructor(options: Options) {
    this.#options = options;
    for (const adapter of options.adapters) {
      if (!adapter.providerID || this.#adapters.has(adapter.providerID)) {
        throw new Error("duplicate or invalid Connector WebSession adapter");
      }
      this.#adapters.set(adapter.providerID, adapter);
    }
  }

  capabilities(): { capability: string; version: string; provider_ids: string[] } {
    const providers = [...this.#adapters.keys()].toSorted();
    return { capability: WEB_SESSION_CAPABILITY, version: WEB_SESSION_VERSION, provider_ids: providers };
  }

  currentActive(): Pick<Attempt, "attemptID" | "providerID"> | undefined {
    return this.#active;
  }

  async start(sender: Caller, request: ConnectorWebSessionStartRequest): Promise<ConnectorWebSessionStart> {
    const { gateways, allowDevelopmentLoopback, isTrustedSender } = this.#options;
    const gateway = validateGatewayBaseURL(request.gateway_base_url, gateways, allowDevelopmentLoopback);
    const adapter = this.#adapters.get(request.provider_id);
    if (!isTrustedSender(sender) || !gateway) return { error: "refused" };
    if (!adapter) return { error: "unavailable" };
    if (this.#starting || this.#active) {
      this.#active?.window.show();
      return { error: "busy" };
    }
    const starting: Starting = { sender, attemptID: request.attempt_id, abort: new AbortController() };
    this.#starting = starting;
    sender.page.life.add(() => this.#left(sender));
    try {
      const begun = this.#begin(starting, request, gateway, adapter);
      starting.begun = begun;
      return await begun;
    } finally {
      this.#starting = undefined;
    }
  }

  async cancel(sender: Caller, attemptID: string): Promise<boolean> {
    if (!this.#options.isTrustedSender(sender) || bytesIn(attemptID) > MAX_IDENTIFIER_BYTES) return false;
    const [active, starting] = [this.#active, this.#starting];
    const isMeant = (one: Starting | Attempt | undefined) =>
      one?.attemptID === attemptID && one.sender.page === sender.page;
    if (active && isMeant(active)) {
      if (active.terminalizing || active.completion) return false;
      await this.#terminal(active, { status: "cancelled" });
      return true;
    }
    if (!starting || !isMeant(starting)) return false;
    starting.abort.abort();
    return true;
  }

  /** The application ends. Nobody is left to hear of a result. */
  async shutdown(): Promise<void> {
    this.#starting?.abort.abort();
    // It tells the cloud that nobody will complete the attempt.
    await this.#starting?.begun;
    const attempt = this.#active;
    if (!attempt || attempt.terminalizing) return;
    attempt.terminalizing = true;
    const mayHaveWorked = !!attempt.completion;
    await Promise.all([mayHaveWorked ? undefined : attempt.giveUp(), this.#teardown(attempt)]);
  }

  async #begin(
    { sender, attemptID, abort }: Starting,
    request: ConnectorWebSessionStartRequest,
    gateway: string,
    adapter: ConnectorWebSessionAdapter,
  ): Promise<ConnectorWebSessionStart> {
    const token = request.owner_access_token;
    const ask = (path: string, body: object) => postJSON(gateway + path, body, token, abort.signal);
    const failed = (): ConnectorWebSessionStart => ({ error: abort.signal.aborted ? "cancelled" : "request_failed" });

    let opened: OpenedAttempt | undefined;
    try {
      const answer = await ask(authorizePath(request), authorizeBody(request));
      opened = validateAuthorizeData(gateway, answer.data, answer.answeredAt);
    } catch {
      return failed();
    }
    if (!opened) return { error: "answer_invalid" };
    const { state, cancelPath, loginURL } = opened;
    const giveUp = async () => {
      await postJSON(gateway + cancelPath, {}, token, AbortSignal.timeout(PATIENCE_WITH_CANCEL)).catch(() => {});
    };

    const [mainNonce, mainProofKey] = [randomBytes(32).toString("base64url"), randomBytes(32).toString("base64url")];
    let window: SignInWindow | undefined;
    try {
      // The cloud learns the secrets of this attempt only when it is completed, so nobody else can complete it.
      const proof = { main_nonce_sha256: sha256(mainNonce), main_proof_key_sha256: sha256(mainProofKey) };
      const answer = await ask(opened.claimPath, { ...CAPABILITY, ...proof });
      const claim = validateClaimData(gateway, state, answer.data, answer.answeredAt);
      const policy = claim && adapter.createPolicy({ serverLoginURL: loginURL });
      if (!policy) {
        await giveUp();
        return { error: claim ? "unavailable" : "answer_invalid" };
      }
      window = await this.#options.openWindow(policy);
      abort.signal.throwIfAborted();

      const attempt: Attempt = {
        sender,
        attemptID,
        state,
        providerID: adapter.providerID,
        completionURL: gateway + claim.completionPath,
        completionCapability: claim.completionCapability,
        mainNonce,
        mainProofKey,
        window,
        deadline: setTimeout(
          () => void this.#terminal(attempt, { status: "failed", error_code: "expired" }),
          Math.min(claim.timeLeft, LONGEST_ATTEMPT),
        ),
        cleanUp: () => {},
        giveUp,
        completion: undefined,
        terminalizing: false,
      };
      this.#active = attempt;
      const { page } = window;
      const closed = () => void this.#terminal(attempt, { status: "cancelled" });
      page.onClosed(closed);
      attempt.cleanUp = adapter.installCapture({
        loginURL: policy.loginURL,
        page,
        submit: (payload) => this.#submit(attempt, payload),
        fail: (code) => void this.#terminal(attempt, { status: "failed", error_code: code }),
      });
      if (page.closed) closed();
    } catch {
      await Promise.all([giveUp(), window?.end().catch(() => {})]);
      return failed();
    }
    return {
      authorization: {
        state,
        auth_type: "web_session",
        auth_flow: opened.authFlow,
        status_url: opened.statusPath,
        cancel_url: cancelPath,
        expires_at: opened.expiresAt,
      },
    };
  }

  async #submit(attempt: Attempt, payload: ConnectorWebSessionCapturedPayload): Promise<void> {
    if (this.#active !== attempt || attempt.terminalizing || attempt.completion) return;
    const captured = validateCapturedPayload(payload);
    const failed = (code: string) => this.#terminal(attempt, { status: "failed", error_code: code });
    if (!captured) return failed("completion_payload_invalid");
    const body = {
      ...captured,
      completion_capability: attempt.completionCapability,
      ...CAPABILITY,
      main_nonce: attempt.mainNonce,
      main_proof_key: attempt.mainProofKey,
    };
    if (bytesIn(JSON.stringify(body)) > MAX_COMPLETION_BODY_BYTES) return failed("completion_payload_too_large");

    const completion = new AbortController();
    attempt.completion = completion;
    const answer = await postJSON(attempt.completionURL, body, undefined, completion.signal).catch(() => undefined);
    attempt.completion = undefined;
    if (!answer) return failed("completion_request_failed");
    const done = validateCompletionData(attempt.state, attempt.providerID, answer.data);
    if (!done) return failed("completion_response_invalid");
    return this.#terminal(attempt, { status: "completed", ...done });
  }

  /** The end that comes first counts, and none cuts into a running completion. */
  async #terminal(attempt: Attempt, end: End): Promise<void> {
    if (this.#active !== attempt || attempt.terminalizing || attempt.completion) return;
    attempt.terminalizing = true;
    const { sender, attemptID, state, providerID } = attempt;
    const counts = end.status === "completed" || MAY_HAVE_WORKED.has(end.error_code ?? "");
    await Promise.all([counts ? undefined : attempt.giveUp(), this.#teardown(attempt)]);
    this.#options.publishResult(sender, { attempt_id: attemptID, state, provider_id: providerID, ...end });
  }

  async #teardown(attempt: Attempt): Promise<void> {
    clearTimeout(attempt.deadline);
    attempt.completion?.abort();
    try {
      attempt.cleanUp();
    } catch {
      // The window goes all the same.
    }
    attempt.completionCapability = attempt.mainNonce = attempt.mainProofKey = "";
    await attempt.window.end().catch(() => {});
    if (this.#active === attempt) this.#active = undefined;
  }

  #left(sender: Caller): void {
    if (this.#starting?.sender.page === sender.page) this.#starting.abort.abort();
    if (this.#active?.sender.page === sender.page) void this.#terminal(this.#active, { status: "cancelled" });
  }
}

const PATIENCE_WITH_CANCEL = 4000;
const LONGEST_ATTEMPT = 3_600_000;

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

const authorizePath = ({
  flow,
  provider_id: provider,
  connection_id: connection = "",
}: ConnectorWebSessionStartRequest) =>
  flow === "reauthorize"
    ? `/agent/v1/api/connectors/me/${encodeURIComponent(connection)}/reauth`
    : `/agent/v1/api/connectors/${encodeURIComponent(provider)}/authorize`;

function authorizeBody(request: ConnectorWebSessionStartRequest): object {
  const { account_selection, login_url, source_url, callback_url, return_to } = request;
  return { client_type: "desktop", ...CAPABILITY, account_selection, login_url, source_url, callback_url, return_to };
}
