import {
  type ConnectorWebSessionResult,
  WEB_SESSION_CAPABILITY,
  WEB_SESSION_VERSION,
} from "#shared/connector-web-session.ts";
import { desktop } from "../../../utils/desktop.ts";
import { resolveCloudBaseForRequest } from "../../../utils/session/index.ts";
import { accessTokenForRequest } from "../../account/index.ts";
import type { ConnectorAuthorizationIntent } from "../account-state.ts";
import type { ConnectorAuthorization } from "../records.ts";
import { ConnectorAuthorizationError } from "./open-address.ts";

/** A sign-in that runs in a window of the application. What the user signs in with stays there. */
export type WebSession = {
  authorization: ConnectorAuthorization;
  result: Promise<ConnectorWebSessionResult>;
  /** False while the cloud is just taking the account, which nothing can stop any more. */
  cancel(): Promise<boolean>;
};

export async function startWebSession(
  providerId: string,
  intent: ConnectorAuthorizationIntent,
  signal: AbortSignal,
): Promise<WebSession> {
  const host = desktop()?.connectorWebSession;
  if (!host?.start || !host.onResult || !host.cancel) {
    throw new ConnectorAuthorizationError("connector_authorization_web_session_unavailable");
  }
  const token = await accessTokenForRequest("/agent/v1/api/connectors");
  signal.throwIfAborted();
  const attemptId = crypto.randomUUID();
  const cancel = async () => (await host.cancel?.(attemptId)) ?? false;
  // The end can come before the answer to the start.
  const { promise: result, resolve } = Promise.withResolvers<ConnectorWebSessionResult>();
  const off = host.onResult((ended) => {
    if (ended.attempt_id === attemptId) resolve(ended);
  });
  void result.then(off);
  const onAbort = () => void cancel();
  signal.addEventListener("abort", onAbort, { once: true });
  try {
    const { authorization, error } = await host.start({
      version: 1,
      attempt_id: attemptId,
      gateway_base_url: new URL(resolveCloudBaseForRequest(), location.href).origin,
      owner_access_token: token ?? "",
      provider_id: providerId,
      flow: intent.kind,
      ...(intent.kind === "reauthorize"
        ? { connection_id: intent.connectionId }
        : { account_selection: intent.accountSelection }),
      client_capability: WEB_SESSION_CAPABILITY,
      client_capability_version: WEB_SESSION_VERSION,
    });
    signal.throwIfAborted();
    if (!authorization) throw new ConnectorAuthorizationError(`connector_authorization_${error ?? "refused"}`);
    return { authorization: { authorize_url: "", ...authorization }, result, cancel };
  } catch (error) {
    off();
    throw error;
  } finally {
    signal.removeEventListener("abort", onAbort);
  }
}
