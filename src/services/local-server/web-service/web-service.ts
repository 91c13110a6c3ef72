import type { ClientAddress } from "../device-address.ts";

/** One request as the device's web service could carry it. */
export type WebServiceRequest = {
  client: ClientAddress;
  kind: "json" | "sse";
  method: string;
  path: string;
  headers: Record<string, string>;
  body?: string | FormData | Blob | undefined;
  timeoutMs: number;
  maxBytes?: number | undefined;
  /** The answer's body is no text. `truncate` takes the beginning of a longer one. */
  bytes?: { truncate: boolean } | undefined;
  disableFailover?: boolean | undefined;
  /** The request may only travel where the device serves this contract. */
  requiredContract?: string | undefined;
  signal?: AbortSignal | undefined;
  isCurrent: () => boolean;
  onDispatch: () => void;
  onUploadProgress?: ((fraction: number) => void) | undefined;
};

export type WebServiceAnswer = {
  response: Response;
  /** The device's gateway refused the token before anything ran, so the request may be sent again. */
  authRejectedBeforeExecution: boolean;
};

export type WebService = {
  /** Undefined when it doesn't take this request, which then goes the usual way. Nothing has been sent by then. */
  carry: (request: WebServiceRequest) => Promise<WebServiceAnswer | undefined>;
  /** Whether it takes requests that need this contract. */
  admits: (client: ClientAddress, contract: string) => Promise<boolean>;
};
