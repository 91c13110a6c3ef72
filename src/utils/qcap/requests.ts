import { PROTOCOL, SIGNING_REFUSALS } from "#shared/cloud-protocol.ts";
import { finite } from "#shared/readers.ts";
import { theirAddress } from "#shared/unconfirmed.ts";
import { regionIdentityGatewayUrl } from "../session/index.ts";
import { isQcapSuccessEnvelope, parseEnvelope, QcapEnvelopeError, type Envelope } from "./envelope.ts";
import { httpFetch, mergeHeaders } from "./http-fetch.ts";
import { raceWithAbortSignal } from "./race-with-abort.ts";
import { canonicalQuery, upstreamQcapPath } from "./signature.ts";
import { clockAheadBy, GatewaySession, sign, signatureHeaders, type QcapSession } from "./signing-session.ts";

type Query = Record<string, string | readonly string[] | null | undefined>;

export type QcapInit = {
  /** A text replaces what the path already has under its name; a list is added item by item. */
  query?: Query;
  body?: string | Uint8Array<ArrayBuffer> | undefined;
  headers?: Record<string, string>;
  signal?: AbortSignal | undefined;
  /** It may run twice: it changes nothing, or the cloud itself sees to it that the second time does no harm. */
  repeatable?: boolean;
};
/** Any other value than text or bytes is sent as JSON. */
export type QcapJsonInit = Omit<QcapInit, "body"> & { body?: unknown };

const gateways = new Map<string, GatewaySession>();

function currentGateway(): GatewaySession {
  const address = regionIdentityGatewayUrl();
  const session = gateways.get(address) ?? new GatewaySession(address);
  gateways.set(address, session);
  return session;
}

/** The next request agrees with the gateway on a new session. */
export const resetQcapSession = (): void => gateways.clear();

/** Answers to requests that had reached the gateway before. Browsers repeat what got no answer by themselves. */
const toRepeated = new WeakSet<Response>();

/**
 * Sends a signed request to the gateway of the current region and answers what comes back, whatever its status.
 * A request that was refused for its signature never ran; it is signed anew and sent once more. Only one that was refused
 * as a copy may have run: the browser repeats by itself what got no answer. That one comes back as it is, unless it may
 * run twice.
 */
export async function qcapFetch(method: string, path: string, init: QcapInit = {}): Promise<Response> {
  const gateway = currentGateway();
  const url = addressOf(theirAddress(path), init.query);
  const body = typeof init.body === "string" ? new TextEncoder().encode(init.body) : (init.body ?? new Uint8Array());
  const signed = {
    method: method.toUpperCase(),
    path: upstreamQcapPath(url.pathname),
    query: canonicalQuery(url.searchParams),
    body,
  };
  const send = async (session: QcapSession) =>
    httpFetch(url.href, {
      method: signed.method,
      headers: mergeHeaders(init.headers, await signatureHeaders(session, signed)),
      body: body.length ? body : undefined,
      signal: init.signal,
    });

  const session = await raceWithAbortSignal(gateway.take(), init.signal);
  const response = await send(session);
  if (response.status !== 401) return response;
  const json = await response.text();
  const refusal = parseEnvelope(json);
  const isCopy = refusal?.reason === SIGNING_REFUSALS.replay;
  if (isCopy ? !mayRunTwice(signed.method, init) : !mendSigning(gateway, session, refusal))
    return new Response(json, response);
  const answer = await send(await raceWithAbortSignal(gateway.take(), init.signal));
  if (isCopy) toRepeated.add(answer);
  return answer;
}

const mayRunTwice = (method: string, { repeatable = false, headers }: QcapInit): boolean =>
  repeatable || method === "GET" || method === "HEAD" || new Headers(headers).has("Idempotency-Key");

/** Whether the refusal was about the signature and a new one can succeed. */
function mendSigning(gateway: GatewaySession, session: QcapSession, refusal: Envelope | undefined): boolean {
  switch (refusal?.reason) {
    case SIGNING_REFUSALS.clockSkew: {
      const serverTime = finite(refusal.meta?.["server_time"]);
      if (serverTime === undefined) gateway.forget(session);
      else session.skewSec = clockAheadBy(serverTime);
      return true;
    }
    // The gateway forgets its sessions when it starts anew.
    case SIGNING_REFUSALS.headerMissing:
    case SIGNING_REFUSALS.tokenUnknown:
    case SIGNING_REFUSALS.tokenExpired:
      gateway.forget(session);
      return true;
    default:
      return false;
  }
}

function addressOf(path: string, query: Query = {}): URL {
  const url = new URL(path.startsWith("http") ? path : regionIdentityGatewayUrl() + path, globalThis.location?.href);
  for (const [name, value] of Object.entries(query)) {
    if (typeof value === "string") url.searchParams.set(name, value);
    else for (const item of value ?? []) url.searchParams.append(name, item);
  }
  return url;
}

/** Answers the `data` of a success; everything else is a `QcapEnvelopeError`. */
export async function qcapJSON(method: string, path: string, init: QcapJsonInit = {}): Promise<unknown> {
  const response = await qcapFetch(method, path, asJson(init));
  const envelope = parseEnvelope(await response.text());
  if (response.ok && isQcapSuccessEnvelope(envelope)) return envelope?.data;
  const failure = new QcapEnvelopeError(response.status, envelope);
  failure.mayHaveRun ||= toRepeated.has(response);
  throw failure;
}

export function asJson({ body, headers, ...init }: QcapJsonInit): QcapInit {
  const json = { "Content-Type": "application/json", Accept: "application/json" };
  const sent = typeof body === "string" || body instanceof Uint8Array || body == null ? body : JSON.stringify(body);
  return { ...init, headers: mergeHeaders(json, headers), body: (sent ?? undefined) as QcapInit["body"] };
}

export type TunnelMintAuthorization = {
  protocol: string;
  token: string;
  timestamp: string;
  nonce: string;
  signature: string;
};

/** With this a device can get its own tunnel token: it sends exactly the request that is signed here. */
export async function prepareTunnelMintSignature(deviceSn: string): Promise<TunnelMintAuthorization> {
  const sn = deviceSn.trim();
  if (!sn || sn.length > 128) throw new Error("TUNNEL_DEVICE_SN_REQUIRED");
  const session = await currentGateway().take();
  const path = `/api/vorn/v1/devices/${encodeURIComponent(sn)}/tunnel/token`;
  const request = { method: "POST", path, query: "", body: new TextEncoder().encode("{}") };
  return { protocol: PROTOCOL, token: session.token, ...(await sign(session, request)) };
}
