import { authorizeCustomConnection } from "#src/services/connectors/custom/cloud.ts";
import {
  cancelConnectorAuthorizationAndSession,
  operationKeyOf,
  startConnectorAuthorization,
} from "#src/services/connectors/launcher/authorizations.ts";
import { type FailureReason, failureReasonOf } from "../connecting.ts";

/** How far the user has come with signing in to a connection of their own. */
export type OwnSignIn =
  | { step: "opening" | "waiting" | "done" | "cancelled" }
  | { step: "failed"; reason: FailureReason };

const placeOf = (id: string) => `custom:${id}`;

/** Connections that the cloud itself runs sign in on a page of the service. Called within the user's click. */
export function signInToConnection(id: string, onChange: (now: OwnSignIn) => void): void {
  startConnectorAuthorization({
    provider: { id: placeOf(id), auth_type: "oauth", auth_flow: "oauth_redirect" },
    intent: { kind: "authorize", accountSelection: "fresh" },
    begin: (signal) => authorizeCustomConnection(id, signal),
    onStateChange: (state, { errorCode }) => {
      if (state === "failed" || state === "timed_out") {
        onChange({ step: "failed", reason: failureReasonOf(state, errorCode) });
      } else onChange({ step: state === "waiting_callback" ? "waiting" : state === "completed" ? "done" : state });
    },
  }).catch((error: unknown) => {
    console.warn("[connectors] a sign-in to an own connection couldn't begin:", (error as Error).message);
  });
}

export const cancelSignIn = (id: string): Promise<boolean> =>
  cancelConnectorAuthorizationAndSession(operationKeyOf(placeOf(id)));
