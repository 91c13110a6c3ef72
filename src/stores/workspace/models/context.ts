import type { StoreApi } from "zustand";
import { Scope } from "#shared/scope.ts";
import { sameStanding } from "#shared/same-standing.ts";
import { LONGEST_TIMER, waitAtMost } from "#shared/within-time.ts";
import {
  type DeviceModelState,
  LocalHttpError,
  LocalServerError,
  parseRetryAfter,
} from "#src/services/local-server/index.ts";
import { listen } from "#src/services/page/listen.ts";
import { isPageExiting, registerRendererExitCleanup } from "#src/services/page/page-exit.ts";
import { isOnline } from "#src/utils/is-online.ts";
import { subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import {
  type ConnectionResult,
  isConnecting,
  makeConnectionGuard,
  requestConnectionRetry,
  useConnectionStore,
} from "../../connection/index.ts";
import { modelFailureAction } from "./failure-action.ts";
import { entered, selectNewSessionModelId } from "./selection.ts";
import { type CloudModelsData, hasScope, isReadyFor, type ModelsData, type ModelScope } from "./state.ts";

const MAX_MODEL_CONTEXT_RETAINERS = 64;
const MODEL_RECOVERY_DELAYS = [1000, 2000, 5000, 15_000, 30_000, 60_000];
const PATIENCE_MS = 2000;

/** Called when the device is asked; the result takes what it answers. */
type Expect = (scope: ModelScope) => (answer: DeviceModelState, deviceSn: string) => void;

type Request = {
  scope: ModelScope;
  connection: ConnectionResult;
  /** "settled" means that asking again over the same connection brings nothing new. */
  state: "running" | "failed" | "settled";
  answered: Promise<boolean>;
};

const notAsking = { modelsLoading: false, modelStateRequestInFlight: false };
const noRetry = {
  modelStateNextRetryAt: null,
  modelStateRetryAttempt: 0,
  modelStateRetryRateLimited: false,
  modelStateFailureAction: "none",
} satisfies Partial<ModelsData>;

const mayAsk = () =>
  isOnline() && document.visibilityState !== "hidden" && tokenStorage.getRefreshToken() !== undefined;

const connected = () => {
  const { phase, result } = useConnectionStore.getState();
  return phase === "connected" ? result : null;
};

/** Has the device say which models a conversation can use, and keeps asking while the conversation is on screen. */
export class ModelContext {
  readonly #store: StoreApi<ModelsData & CloudModelsData>;
  readonly #expect: Expect;
  /** Who shows models. The newest counts; when it goes, the one before it does again. */
  readonly #leases: ModelScope[] = [];
  #listening = new Scope();
  #newest: Request | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** How long the wait for the next try is from its beginning on. */
  #pause = 0;
  #wantsConnection = false;

  constructor(store: StoreApi<ModelsData & CloudModelsData>, expect: Expect) {
    this.#store = store;
    this.#expect = expect;
  }

  retain(agentId: string, sessionId: string | null): () => void {
    if (this.#leases.length >= MAX_MODEL_CONTEXT_RETAINERS)
      throw new RangeError(`model context registrations cannot exceed ${MAX_MODEL_CONTEXT_RETAINERS}`);
    const lease = { agentId, sessionId };
    this.#leases.push(lease);
    if (this.#leases.length === 1) this.#listen();
    this.reconcile();
    return () => {
      const at = this.#leases.indexOf(lease);
      if (at < 0) return;
      this.#leases.splice(at, 1);
      if (this.#leases.length) this.reconcile();
      else this.#rest();
    };
  }

  load(agentId: string, sessionId: string | null): Promise<boolean> {
    const isReady = isReadyFor(this.#store.getState(), { agentId, sessionId }) && connected();
    return isReady ? Promise.resolve(true) : this.fetch(agentId, sessionId);
  }

  /** The first answer for the agent's next conversation, as long as it is worth waiting for. */
  onItsWay(agentId: string): Promise<unknown> | undefined {
    const request = this.#newest;
    const isAsked = request?.state === "running" && sameStanding(request.scope, { agentId, sessionId: null });
    if (!isAsked || selectNewSessionModelId(this.#store.getState(), agentId) !== null) return undefined;
    return waitAtMost(PATIENCE_MS, request.answered).catch(() => {});
  }

  fetch(agentId: string, sessionId: string | null): Promise<boolean> {
    const scope = { agentId, sessionId };
    this.#enter(scope);
    const connection = connected();
    if (!connection) {
      this.#awaitConnection();
      return Promise.resolve(false);
    }
    if (this.#newest?.state === "running" && this.#isFor(this.#newest, scope, connection)) return this.#newest.answered;
    clearTimeout(this.#timer);
    const request: Request = { scope, connection, state: "running", answered: Promise.resolve(false) };
    this.#newest = request;
    this.#store.setState(({ modelStateAvailability, modelStateRetryRateLimited, modelStateNextRetryAt }) => ({
      modelsLoading: true,
      modelStateRequestInFlight: true,
      // A message asks at once; that doesn't end the device's wish to be left alone by everything else.
      modelStateNextRetryAt: modelStateRetryRateLimited ? modelStateNextRetryAt : null,
      // Models that are there stay usable while they are looked at again.
      modelStateAvailability: modelStateAvailability === "ready" ? "ready" : "loading",
    }));
    request.answered = this.#ask(request);
    return request.answered;
  }

  /** For the user's own wish. False also when the device has asked to be left alone. */
  async retry(): Promise<boolean> {
    const scope = this.#leases.at(-1);
    const { modelStateRetryRateLimited, modelStateNextRetryAt } = this.#store.getState();
    if (!scope || !mayAsk()) return false;
    if (modelStateRetryRateLimited && (modelStateNextRetryAt ?? 0) > Date.now()) return false;
    this.#wantsConnection = false;
    return this.fetch(scope.agentId, scope.sessionId);
  }

  /** Looks at what stands now, and does what is missing. May be called at any time. */
  readonly reconcile = (): void => {
    clearTimeout(this.#timer);
    const scope = this.#leases.at(-1);
    if (!scope) return;
    this.#enter(scope);
    if (!mayAsk()) return;
    const connection = connected();
    if (!connection) return this.#awaitConnection();
    this.#wantsConnection = false;
    const isAsked = this.#newest && this.#isFor(this.#newest, scope, connection);
    if (isAsked && this.#newest?.state !== "failed") return;
    if (!isAsked) this.#forgetRetry();
    const wait = (this.#store.getState().modelStateNextRetryAt ?? 0) - Date.now();
    // After a clock was set back, its end would be hours away.
    if (wait > 0 && wait <= this.#pause) this.#timer = setTimeout(this.reconcile, Math.min(wait, LONGEST_TIMER));
    else void this.fetch(scope.agentId, scope.sessionId);
  };

  /** Another window or client may have chosen a model meanwhile, and nobody tells. What is known stays until then. */
  readonly #lookAgain = async (): Promise<void> => {
    const [scope, connection, request] = [this.#leases.at(-1), connected(), this.#newest];
    if (!scope || !connection || !mayAsk() || !isReadyFor(this.#store.getState(), scope)) return;
    const isOver = makeConnectionGuard(connection.deviceSn);
    const { selectedModelId } = this.#store.getState();
    // What the user has chosen since is newer than the answer.
    const isCurrent = () =>
      this.#newest === request && !isOver() && this.#store.getState().selectedModelId === selectedModelId;
    const { agentId, sessionId } = scope;
    const take = this.#expect(scope);
    const answer = await connection.client.getAgentModelState(agentId, { sessionId, isCurrent }).catch(() => undefined);
    if (answer && isCurrent()) take(answer, connection.deviceSn);
  };

  /** Drops the answer that is under way. */
  forget(): void {
    clearTimeout(this.#timer);
    this.#newest = undefined;
    this.#wantsConnection = false;
  }

  #enter(scope: ModelScope): void {
    const state = this.#store.getState();
    if (hasScope(state, scope)) return;
    this.#newest = undefined;
    this.#store.setState(entered(state, scope));
  }

  #isFor = (request: Request, scope: ModelScope, connection: ConnectionResult) =>
    request.connection === connection && sameStanding(request.scope, scope);

  async #ask(request: Request): Promise<boolean> {
    const { scope, connection } = request;
    const isOver = makeConnectionGuard(connection.deviceSn);
    const isCurrent = () => this.#newest === request && !isOver();
    const count = () => this.#store.setState(({ modelStateDispatchCount: n }) => ({ modelStateDispatchCount: n + 1 }));
    const take = this.#expect(scope);
    try {
      const { sessionId } = scope;
      const answer = await connection.client.getAgentModelState(scope.agentId, {
        sessionId,
        isCurrent,
        onDispatch: count,
      });
      if (isCurrent()) {
        request.state = "settled";
        take(answer, connection.deviceSn);
        this.#store.setState({ ...notAsking, ...noRetry });
        return true;
      }
    } catch (error) {
      if (isCurrent()) this.#fail(request, error);
    }
    if (this.#newest === request && request.state === "running") {
      this.#newest = undefined;
      this.#store.setState(notAsking);
    }
    return false;
  }

  #fail(request: Request, error: unknown): void {
    if (isPageExiting()) return;
    const action = modelFailureAction(error);
    console.warn("[workspace] load models failed:", error);
    const now = Date.now();
    const { modelStateRetryAttempt: attempt, modelStateNextRetryAt } = this.#store.getState();
    const isAnswer = error instanceof LocalServerError || error instanceof LocalHttpError;
    const pause = isAnswer ? parseRetryAfter(error.retryAfter, now) : undefined;
    // What the device asked for before this question counts on, unless the clock was set back.
    const left = (modelStateNextRetryAt ?? 0) - now;
    const asked = Math.max(pause ?? -1, left > this.#pause ? -1 : left);
    const delay = MODEL_RECOVERY_DELAYS[attempt] ?? MODEL_RECOVERY_DELAYS.at(-1) ?? 0;
    this.#pause = Math.max(delay, asked);
    const retries = action === "retry";
    request.state = retries ? "failed" : "settled";
    this.#store.setState({
      ...notAsking,
      modelStateAvailability: "unavailable",
      modelStateFailureAction: action,
      modelStateRetryAttempt: retries ? attempt + 1 : 0,
      modelStateNextRetryAt: retries ? now + this.#pause : null,
      modelStateRetryRateLimited: retries && asked >= 0,
    });
    this.reconcile();
  }

  #awaitConnection(): void {
    this.#newest = undefined;
    this.#forgetRetry();
    const wanted = this.#wantsConnection;
    this.#wantsConnection = true;
    const isComing = isConnecting(useConnectionStore.getState().phase) || (!wanted && requestConnectionRetry());
    this.#store.setState({ ...notAsking, modelStateAvailability: isComing ? "loading" : "unavailable" });
  }

  /** Another connection may do better, unless it is the device itself that has asked for patience. */
  #forgetRetry(): void {
    if (!this.#store.getState().modelStateRetryRateLimited) this.#store.setState(noRetry);
  }

  #listen(): void {
    const scope = new Scope();
    this.#listening = scope;
    scope.add(
      useConnectionStore.subscribe((now, before) => {
        if (now.phase !== before.phase || now.result !== before.result) this.reconcile();
      }),
    );
    scope.add(subscribeSessionEpochBoundary(this.reconcile));
    scope.add(registerRendererExitCleanup(() => this.#rest()));
    listen(scope, document, "visibilitychange", this.reconcile);
    listen(scope, window, "online", this.reconcile);
    listen(scope, window, "focus", () => void this.#lookAgain());
  }

  #rest(): void {
    this.#listening.end();
    this.forget();
    this.#store.setState({ ...notAsking, ...noRetry });
  }
}
