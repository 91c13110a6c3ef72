import type { ForeignPage } from "#platform/sessions.ts";
import type { ConnectorWebSessionCapturedPayload } from "./captured-payload.ts";

/** What the sign-in window of one attempt shows and may load. */
export type ConnectorWebSessionPolicy = {
  /** Has its title in the host's texts. */
  service: "nas" | "weRead";
  title: string;
  loginURL: string;
  /** Stands beside the title before the login page comes. */
  securityNotice?: string;
  /** "navigation" is a document; everything else that a page loads is a "resource". */
  isURLAllowed(address: string, kind: "navigation" | "resource"): boolean;
  /** The headers with which a request leaves, if not with its own. */
  requestHeaders?(address: string, headers: RequestHeaders): RequestHeaders;
};
export type RequestHeaders = Record<string, string>;

export type ConnectorWebSessionCaptureContext = {
  loginURL: string;
  page: ForeignPage;
  submit: (payload: ConnectorWebSessionCapturedPayload) => Promise<void>;
  /** Ends the attempt with this code. */
  fail: (code: string) => void;
};

/** A service without any other way to sign in, and how its credential is found once the user has signed in. */
export type ConnectorWebSessionAdapter = {
  providerID: string;
  /** Undefined when the service can't be signed in to at this address. */
  createPolicy(input: { serverLoginURL: string }): ConnectorWebSessionPolicy | undefined;
  /** Answers what ends it. */
  installCapture(context: ConnectorWebSessionCaptureContext): () => void;
};
