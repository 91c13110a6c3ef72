import { currentSessionGeneration, captureDeviceSessionScope, type SessionClient } from "../device-session.ts";
import { SessionBoundaryError, sessionKey, standingNow, tokenStorage } from "#src/utils/session/index.ts";

const MOST_SCOPES = 16;

export type WebServiceAuthEvidence = {
  status: number;
  /** The header "X-Morvane-Auth-Rejection". */
  authRejection: string | undefined;
  authRejectedBeforeExecution: boolean;
  bodyReplayable: boolean;
  streamStarted: boolean;
  previousRetries: number;
};

export type WebServiceAuthDecision =
  | "forbidden"
  | "auth-unavailable"
  | "upgrade-required"
  | "pass-through"
  | "refresh-and-retry"
  | "unauthorized";

/** Only a request that provably never ran is sent again. */
export function decideWebServiceAuthRetry(evidence: WebServiceAuthEvidence): WebServiceAuthDecision {
  if (evidence.status === 403) return "forbidden";
  if (evidence.status === 503) return "auth-unavailable";
  if (evidence.status === 426) return "upgrade-required";
  if (evidence.status !== 401) return "pass-through";
  const neverRan = evidence.authRejectedBeforeExecution && evidence.authRejection === "before-execution";
  return neverRan && evidence.bodyReplayable && !evidence.streamStarted && evidence.previousRetries === 0
    ? "refresh-and-retry"
    : "unauthorized";
}

/** The account and device session under which a refused token is replaced. */
export type WebServiceAuthRetryScope = Readonly<{
  accountId: string;
  deviceSn: string;
  /** The same for all requests of one session. */
  key: string;
  isCurrent: () => boolean;
  commit: (write: () => void) => boolean;
}>;

export function captureWebServiceAuthRetryScope(client?: SessionClient): WebServiceAuthRetryScope | undefined {
  const device = captureDeviceSessionScope(client);
  const accountId = tokenStorage.getUserSub()?.trim();
  if (!device || !accountId || (device.ownerId !== undefined && device.ownerId !== accountId)) return undefined;
  const { isOver } = standingNow();
  const { deviceSn, generation } = device;
  const isCurrent = () => !isOver() && device.isCurrent() && tokenStorage.getUserSub()?.trim() === accountId;
  return {
    accountId,
    deviceSn,
    key: JSON.stringify([accountId, deviceSn, currentSessionGeneration(), generation, sessionKey()]),
    isCurrent,
    commit: (write) => isCurrent() && device.commit(write),
  };
}

type Retry<T> = {
  evidence: WebServiceAuthEvidence;
  scope: WebServiceAuthRetryScope | undefined;
  refresh: (scope: WebServiceAuthRetryScope) => Promise<void>;
  replay: () => Promise<T>;
};
type Outcome<T> =
  | { action: Exclude<WebServiceAuthDecision, "refresh-and-retry"> | "stale" }
  | { action: "retried"; value: T };

/** Requests that are refused at once share one refresh, and each is sent again by itself. */
export class WebServiceAuthRetryCoordinator {
  readonly #refreshes = new Map<string, Promise<void>>();

  async run<T>({ evidence, scope, refresh, replay }: Retry<T>): Promise<Outcome<T>> {
    const action = decideWebServiceAuthRetry(evidence);
    if (action !== "refresh-and-retry") return { action };
    if (!scope?.isCurrent()) return { action: "stale" };
    const refreshing = this.#join(scope, refresh);
    if (!refreshing) return { action: "stale" };
    try {
      await refreshing;
    } catch (error) {
      if (scope.isCurrent()) throw error;
    }
    if (!scope.isCurrent()) return { action: "stale" };
    const value = await replay();
    return scope.isCurrent() ? { action: "retried", value } : { action: "stale" };
  }

  #join(scope: WebServiceAuthRetryScope, refresh: Retry<unknown>["refresh"]): Promise<void> | undefined {
    const running = this.#refreshes.get(scope.key);
    if (running) return running;
    if (this.#refreshes.size >= MOST_SCOPES) return undefined;
    const started = refresh(scope).finally(() => this.#refreshes.delete(scope.key));
    this.#refreshes.set(scope.key, started);
    return started;
  }
}

const coordinator = new WebServiceAuthRetryCoordinator();

/** What the web service answered, as far as it tells whether the request ran. */
export type WebServiceVerdict = { status: number; headers: Record<string, string>; rejected: boolean };

/** Undefined when the first answer stands. */
export async function retryWebService<T>({
  verdict,
  requireCurrent,
  ...retry
}: Omit<Retry<T>, "evidence"> & { verdict: WebServiceVerdict; requireCurrent: () => void }): Promise<T | undefined> {
  requireCurrent();
  const outcome = await coordinator.run({
    ...retry,
    evidence: {
      status: verdict.status,
      authRejection: verdict.headers["x-morvane-auth-rejection"],
      authRejectedBeforeExecution: verdict.rejected,
      bodyReplayable: true,
      streamStarted: false,
      previousRetries: 0,
    },
    replay: () => {
      requireCurrent();
      return retry.replay();
    },
  });
  requireCurrent();
  if (outcome.action === "stale") throw new SessionBoundaryError();
  return outcome.action === "retried" ? outcome.value : undefined;
}
