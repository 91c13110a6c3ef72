import { MAX_LOGGED_URL, REFERENCE_ID } from "../authorization/refused-addresses.ts";
import { anything, flag, list, matching, nullable, oneOf, optional, or, record, text } from "../readers.ts";
import {
  type ConnectorWebSessionStart,
  readStartRequest,
  webSessionCapabilities,
  webSessionResult,
  webSessionStart,
} from "../connector-web-session.ts";
import { group, mainWindow, oneWay, request, subscription } from "./kinds.ts";

/** Pages of outside services, which open in the system's browser. */
export const authorizationCalls = group("", {
  /** Opens a page for which `shared/authorization/` has a rule. True when the system took the address. */
  openAuthorizationUrl: request({ accepts: anything, answers: flag, refused: false, from: mainWindow }),
  /** A page's own check refused an address, which is noted for the support. */
  authorizationUrlRejected: oneWay({
    accepts: record({
      rawValue: text(MAX_LOGGED_URL + 1),
      referenceId: optional(matching(REFERENCE_ID, 64)),
      host: or(nullable(text(255)), null),
      allowedOrigins: or(list(text(255), 64), []),
    }),
    from: mainWindow,
  }),
  /** Takes a launch record. `target` says who was asked to show the page. */
  startConnectorAuthorization: request({
    accepts: anything,
    answers: record({ opened: flag, target: oneOf("preferred", "browser") }),
    refused: { opened: false, target: "browser" },
    from: mainWindow,
  }),
});

/** The way back from there. */
export const connectorCallbackCalls = group("", {
  /**
   * The scheme at which the browser finds back to this application, or null. Without one an authorization ends without
   * a word, and only the cloud knows how.
   */
  connectorCallbackScheme: request({ answers: nullable(text(64)), refused: null, from: mainWindow }),
  onConnectorCallback: subscription({ gives: text(4096), to: mainWindow }),
  /** From now on this page hears the callbacks; those that came before follow at once. */
  connectorCallbacksReady: oneWay({ from: mainWindow }),
});

const REFUSED: ConnectorWebSessionStart = { error: "refused" };

/** Services that are signed in to on their own page, in a window of the application. No page of ours sees what it gives. */
export const connectorWebSessionCalls = group("connectorWebSession", {
  capabilities: request({ answers: webSessionCapabilities, from: mainWindow }),
  start: request({
    accepts: readStartRequest,
    answers: webSessionStart,
    refused: REFUSED,
    from: mainWindow,
    inOrder: false,
  }),
  /** Takes the attempt's id. False when there is nothing left to cancel. */
  cancel: request({ accepts: text(256), answers: flag, refused: false, from: mainWindow, inOrder: false }),
  onResult: subscription({ gives: webSessionResult, to: mainWindow }),
});
