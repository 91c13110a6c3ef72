import { BoundedMap } from "#shared/bounded-map.ts";
import type { ConnectorWebSessionResult } from "#shared/connector-web-session.ts";
import { t } from "#src/i18n/connections.ts";
import { desktop } from "../../../utils/desktop.ts";
import { lastingAction, takeBackNotice, tellUser } from "../../../utils/notices.ts";
import { tellWaiting } from "../../../utils/tell-waiting.ts";
import { pause } from "../../../utils/pause.ts";
import type { ConnectorAuthorizationIntent } from "../account-state.ts";
import {
  connectorAuthorizationRoute,
  feishuAuthorizationContinuation,
  isFeishuFamilyProvider,
} from "../authorization-rules.ts";
import {
  authorizeConnector,
  cancelConnectorAuthorizationSession,
  readConnectorAuthorizationStatus,
  reauthorizeConnector,
} from "../cloud-api.ts";
import { type ChatConnectorAuthorization, placeOf, prepareChatConnectorAuthorization } from "../chat-link.ts";
import type { ConnectorAuthorization, ConnectorAuthorizationStatus, ConnectorProvider } from "../records.ts";
import { openAuthorization, openBlankWindow, openConnectorAuthorizationInBrowser } from "./open-address.ts";
import { startWebSession, type WebSession } from "./web-session.ts";

const MAX_ACTIVE_AUTHORIZATIONS = 16;
const MAX_TERMINAL_AUTHORIZATION_STATES = 256;
/** The cloud ends an attempt much earlier. */
const LONGEST_WAIT_MS = 1_800_000;
const POLL_MS = { usual: 2000, least: 500, most: 10_000 };

export type ConnectorAuthorizationState =
  | "opening"
  | "waiting_callback"
  | "completed"
  | "cancelled"
  | "failed"
  | "timed_out";

/** The account that came of it, if the cloud has told. */
export type ConnectedAccount = Pick<
  ConnectorAuthorizationStatus,
  "connection_id" | "credential_generation" | "connection_updated_at"
>;
type Told = { errorCode?: string | undefined; account?: ConnectedAccount | undefined };
export type OnAuthorizationState = (state: ConnectorAuthorizationState, more: Told) => void;

type Entry = {
  key: string;
  /** Undefined for what isn't in the catalogue. */
  providerId: string | undefined;
  abort: AbortController;
  popup: Window | undefined;
  authorization: ConnectorAuthorization | undefined;
  webSession: WebSession | undefined;
  onStateChange: OnAuthorizationState;
  /** Cuts the wait for the next look at the cloud short. */
  lookNow: () => void;
  serverCancellation: Promise<boolean> | undefined;
};

export const operationKeyOf = (providerId: string): string => `provider:${providerId}`;

/** The attempts of this page to connect accounts: one for each service, each with one end. */
const active = new Map<string, Entry>();
/** What has ended can't be finished again. */
const ended = new BoundedMap<string, true>(MAX_TERMINAL_AUTHORIZATION_STATES);

const isCurrent = (entry: Entry) => active.get(entry.key) === entry && !entry.abort.signal.aborted;

/** Takes the entry out; only whoever gets true may tell its end. */
function detach(entry: Entry): boolean {
  if (active.get(entry.key) !== entry) return false;
  active.delete(entry.key);
  if (entry.authorization) ended.set(entry.authorization.state, true);
  entry.abort.abort();
  takeBackNotice(goOnNotice(entry));
  return true;
}
/** Asks for the click that opens a further window. */
const goOnNotice = ({ key }: Entry) => `authorization ${key}`;

function finish(entry: Entry, state: ConnectorAuthorizationState, more: Told = {}): boolean {
  if (!detach(entry)) return false;
  entry.onStateChange(state, more);
  return true;
}

/** One request, however many ask for it. */
function cancelAtCloud(entry: Entry): Promise<boolean> {
  const { authorization } = entry;
  if (!authorization) return Promise.resolve(true);
  entry.serverCancellation ??= cancelConnectorAuthorizationSession(authorization).then(
    () => true,
    () => false,
  );
  return entry.serverCancellation;
}

function makeRoom(): void {
  if (active.size < MAX_ACTIVE_AUTHORIZATIONS) return;
  const all = [...active.values()];
  const oldest = all.find(({ webSession }) => !webSession) ?? all[0];
  if (oldest) void cancelConnectorAuthorizationAndSession(oldest.key, false);
}

type Start = {
  provider: Pick<ConnectorProvider, "id" | "auth_type" | "auth_flow">;
  intent: ConnectorAuthorizationIntent;
  /** What a renewed account has to allow beyond what it did. */
  requestedScopes?: readonly string[];
  /** Begins an attempt that belongs to no service of the catalogue. */
  begin?: (signal: AbortSignal) => Promise<ConnectorAuthorization>;
  /** Goes on with an attempt that somebody else has begun, and who may still need it. */
  resumed?: ChatConnectorAuthorization | undefined;
  onStateChange: OnAuthorizationState;
};

/**
 * Connects an account or renews one. Called within the user's click, because a browser opens a window only then. It
 * settles once the service's page is on show; how it ends is told by `onStateChange`, always once.
 */
export async function startConnectorAuthorization({
  provider,
  intent,
  requestedScopes = [],
  begin,
  resumed,
  onStateChange,
}: Start): Promise<void> {
  const key = operationKeyOf(provider.id);
  if (resumed && active.get(key)?.authorization?.state === resumed.state) return;
  const isWindow = connectorAuthorizationRoute(provider) === "desktop_web_session";
  const popup = desktop() || isWindow ? undefined : openBlankWindow();
  const before = active.get(key);
  // The new attempt takes its place, also at the cloud. An account that is just being taken can't be stopped any more.
  if (before?.webSession && !(await cancelConnectorAuthorizationAndSession(key, false))) return;
  if (before && finish(before, "cancelled")) void cancelAtCloud(before);
  makeRoom();
  const entry: Entry = {
    key,
    providerId: begin ? undefined : provider.id,
    abort: new AbortController(),
    popup,
    authorization: undefined,
    webSession: undefined,
    onStateChange,
    lookNow: () => {},
    serverCancellation: undefined,
  };
  active.set(key, entry);
  onStateChange("opening", {});
  try {
    if (isWindow) await openWebSession(entry, provider.id, intent);
    else {
      const resume = resumed && ((signal: AbortSignal) => goOnWith(resumed, signal));
      const ask =
        resume ?? begin ?? ((signal: AbortSignal) => beginWithProvider(provider.id, intent, requestedScopes, signal));
      await openInBrowser(entry, ask);
    }
  } catch (error) {
    popup?.close();
    if (resumed) entry.authorization = undefined;
    void cancelAtCloud(entry);
    // Somebody has ended it already, and told so.
    if (!isCurrent(entry)) return;
    finish(entry, "failed", { errorCode: (error as { code?: string }).code });
    throw error;
  }
}

async function goOnWith(resumed: ChatConnectorAuthorization, signal: AbortSignal): Promise<ConnectorAuthorization> {
  const { state } = resumed;
  if (ended.has(state)) throw new Error("connector_authorization_state_repeated");
  const status = await readConnectorAuthorizationStatus({ state, ...placeOf(state) }, signal);
  return prepareChatConnectorAuthorization(resumed, status).authorization;
}

const beginWithProvider = (
  providerId: string,
  intent: ConnectorAuthorizationIntent,
  requestedScopes: readonly string[],
  signal: AbortSignal,
): Promise<ConnectorAuthorization> =>
  intent.kind === "reauthorize"
    ? reauthorizeConnector(intent.connectionId, { signal, requestedScopes })
    : authorizeConnector(providerId, { signal, accountSelection: intent.accountSelection });

async function openInBrowser(entry: Entry, begin: NonNullable<Start["begin"]>): Promise<void> {
  const { signal } = entry.abort;
  const authorization = await begin(signal);
  entry.authorization = authorization;
  signal.throwIfAborted();
  if (ended.has(authorization.state)) throw new Error("connector_authorization_state_repeated");
  // An attempt that has come to its end meanwhile has no page any more.
  if (authorization.authorize_url) await openAuthorization(authorization, entry.popup);
  else entry.popup?.close();
  signal.throwIfAborted();
  entry.onStateChange("waiting_callback", {});
  void followUntilEnd(entry, authorization);
}

async function openWebSession(entry: Entry, providerId: string, intent: ConnectorAuthorizationIntent): Promise<void> {
  const session = await startWebSession(providerId, intent, entry.abort.signal);
  entry.webSession = session;
  entry.authorization = session.authorization;
  entry.onStateChange("waiting_callback", {});
  void session.result.then((result) => webSessionEnded(entry, session, result));
}

async function webSessionEnded(entry: Entry, session: WebSession, result: ConnectorWebSessionResult): Promise<void> {
  if (!isCurrent(entry)) return;
  const { status, error_code: errorCode } = result;
  const isOurs = result.state === session.authorization.state && result.provider_id === entry.providerId;
  // The answer to the completion was lost: the account may be there, and the catalogue will tell.
  const mayBeThere = errorCode === "completion_request_failed" || errorCode === "completion_response_invalid";
  if (isOurs && (status === "completed" || mayBeThere)) {
    finish(entry, "completed", { account: result });
    return;
  }
  if (!detach(entry)) return;
  const isCancelled = await cancelAtCloud(entry);
  const end = status === "cancelled" && isOurs && isCancelled ? "cancelled" : "failed";
  entry.onStateChange(errorCode === "expired" ? "timed_out" : end, { errorCode });
}

/** Asks the cloud until it tells an end: the browser's way back may never be taken, and its word doesn't count. */
async function followUntilEnd(entry: Entry, first: ConnectorAuthorization): Promise<void> {
  const { signal } = entry.abort;
  const begun = performance.now();
  let authorization = first;
  while (isCurrent(entry)) {
    if (performance.now() - begun > LONGEST_WAIT_MS) {
      void cancelAtCloud(entry);
      finish(entry, "timed_out", { errorCode: "authorization_timed_out" });
      return;
    }
    await untilNextLook(entry, authorization.poll_interval_ms);
    if (!isCurrent(entry)) return;
    let status: ConnectorAuthorizationStatus;
    try {
      status = await readConnectorAuthorizationStatus(authorization, signal);
    } catch (error) {
      // The cloud doesn't know it any more; everything else may pass.
      if ((error as { status?: unknown }).status === 404) finish(entry, "failed", {});
      continue;
    }
    const isOurs = entry.providerId === undefined || status.provider_id === entry.providerId;
    if (!isCurrent(entry) || status.state !== authorization.state || !isOurs) continue;
    const { status: now, last_error_code: errorCode } = status;
    if ((now === "active" || now === "consumed") && (status.connection_id || !entry.providerId)) {
      finish(entry, "completed", { account: status });
    } else if (now === "expired" || errorCode === "authorization_expired") finish(entry, "timed_out", { errorCode });
    else if (now === "cancelled") finish(entry, "cancelled", {});
    else if (!["pending", "exchanging", "active", "consumed"].includes(now)) finish(entry, "failed", { errorCode });
    else if (isFeishuFamilyProvider(entry.providerId))
      authorization = await advanceFeishu(entry, authorization, status);
  }
}

function untilNextLook(entry: Entry, interval = POLL_MS.usual): Promise<unknown> {
  const wait = Math.min(Math.max(interval, POLL_MS.least), POLL_MS.most);
  const asked = new Promise<void>((resolve) => (entry.lookNow = resolve));
  return Promise.race([pause(wait), asked]);
}

/** Feishu has made the application; the same attempt goes on with a code that the user confirms. */
async function advanceFeishu(
  entry: Entry,
  authorization: ConnectorAuthorization,
  status: ConnectorAuthorizationStatus,
): Promise<ConnectorAuthorization> {
  let next: ConnectorAuthorization | undefined;
  try {
    // The cloud says that it is still open; this computer's clock may be wrong.
    next = feishuAuthorizationContinuation(authorization, status, 0, entry.providerId ?? "");
  } catch (error) {
    void cancelAtCloud(entry);
    finish(entry, "failed", { errorCode: (error as Error).message });
  }
  if (!next) return authorization;
  entry.authorization = next;
  const shown = desktop() || (entry.popup && !entry.popup.closed) ? openAuthorization(next, entry.popup) : undefined;
  const isShown =
    (await shown?.then(
      () => true,
      () => false,
    )) ?? false;
  // Only a click may open a further window.
  if (!isShown && isCurrent(entry)) {
    const goOn = () => {
      if (isCurrent(entry)) void openConnectorAuthorizationInBrowser(next).catch(() => {});
    };
    tellWaiting("info", () => t("connections:launcher.feishuContinue"), {
      id: goOnNotice(entry),
      action: lastingAction(() => t("connections:launcher.feishuContinueAction"), goOn),
    });
  }
  return next;
}

/** The browser came back with this address. Anybody can make one up, so the cloud is asked what is true. */
function callbackArrived(address: string): void {
  const state = URL.parse(address)?.searchParams.get("state");
  for (const entry of active.values()) if (entry.authorization?.state === state) entry.lookNow();
}
desktop()?.onConnectorCallback?.(callbackArrived);
desktop()?.connectorCallbacksReady?.();

/** False when there is nothing to cancel, or nothing can stop it any more. */
export async function cancelConnectorAuthorizationAndSession(key: string, reports = true): Promise<boolean> {
  const entry = active.get(key);
  if (!entry || (entry.webSession && !(await entry.webSession.cancel()))) return false;
  // The host has told its end in the meantime.
  if (!detach(entry)) return true;
  entry.popup?.close();
  const isCancelled = await cancelAtCloud(entry);
  if (!isCancelled && reports) tellUser("warning", t("connections:launcher.notCancelled"));
  entry.onStateChange(isCancelled ? "cancelled" : "failed", {});
  return true;
}

/** Another account, region or device: nothing of the old one is sent or shown any more. */
export function dropConnectorAuthorizations(): void {
  for (const entry of active.values()) {
    const { webSession } = entry;
    if (detach(entry)) void webSession?.cancel().catch(() => {});
  }
}
