import { fromBase64Url, toBase64Url } from "#shared/base64.ts";
import {
  HANDSHAKE_PATH,
  HKDF_INFO,
  PROTOCOL,
  RENEW_PATH,
  SIGNING_HEADERS,
  SIGNING_REFUSALS,
  type HandshakeRequest,
} from "#shared/cloud-protocol.ts";
import { filledText, finite, record, text } from "#shared/readers.ts";
import { version } from "../../../package.json" with { type: "json" };
import { isQcapSuccessEnvelope, parseEnvelope, QcapEnvelopeError } from "./envelope.ts";
import { hexNonce } from "./hex.ts";
import { httpFetch } from "./http-fetch.ts";
import { getWebInstallId } from "./install-id.ts";
import { signCanonical, upstreamQcapPath, type SignedParts } from "./signature.ts";

const HANDSHAKE_TIMEOUT_MS = 10_000;
const TOKEN_RENEW_AHEAD_MS = 60_000;

/** Lets the gateway check that requests come from one and the same client. Never stored. */
export type QcapSession = {
  token: string;
  key: CryptoKey;
  /** By this computer's clock, in milliseconds since 1970. */
  expiresAt: number;
  /** Seconds by which the gateway's clock runs ahead of this computer's. */
  skewSec: number;
};

const handshakeAnswer = record({
  server_pubkey: text(200),
  salt: text(200),
  qcap_token: filledText(4096),
  expires_in: finite,
  server_time: finite,
});

/**
 * The renewal failed because of the old session: the gateway doesn't know it any more, or this computer's clock was set
 * since. A new one needs neither.
 */
const lostSession = new Set<string>([
  SIGNING_REFUSALS.clockSkew,
  SIGNING_REFUSALS.tokenExpired,
  SIGNING_REFUSALS.headerMissing,
  SIGNING_REFUSALS.tokenUnknown,
]);

const nowInSeconds = () => Math.floor(Date.now() / 1000);

let clockAheadSec = 0;
/** Milliseconds since 1970 by the cloud's clock, as far as it is known. */
export const cloudNow = (): number => Date.now() + clockAheadSec * 1000;
/** Seconds by which the cloud's clock runs ahead of this computer's, as far as it is known. */
export const cloudClockAhead = (): number => clockAheadSec;
/** The same, now that the cloud has told its time. */
export const clockAheadBy = (serverTime: number): number => (clockAheadSec = Math.floor(serverTime) - nowInSeconds());

/** This window's signing session with one gateway. */
export class GatewaySession {
  readonly #gateway: string;
  #session: QcapSession | undefined;
  #opening: Promise<QcapSession> | undefined;

  constructor(gateway: string) {
    this.#gateway = gateway;
  }

  /** All who ask while one is being opened or renewed wait for the same. */
  async take(): Promise<QcapSession> {
    const session = this.#session;
    if (session && session.expiresAt - Date.now() > TOKEN_RENEW_AHEAD_MS) return session;
    this.#opening ??= this.#open(session).finally(() => (this.#opening = undefined));
    return this.#opening;
  }

  /** Does nothing when another session has taken the place of the refused one. */
  forget(refused: QcapSession): void {
    if (this.#session === refused) this.#session = undefined;
  }

  async #open(old: QcapSession | undefined): Promise<QcapSession> {
    const opened = await (old ? this.#renew(old) : this.#agree());
    this.#session = opened;
    return opened;
  }

  async #renew(old: QcapSession): Promise<QcapSession> {
    try {
      return await this.#agree(old);
    } catch (error) {
      if (error instanceof QcapEnvelopeError && lostSession.has(error.reason)) return this.#agree();
      throw error;
    }
  }

  /** Agrees with the gateway on a fresh key. A renewal is signed with the old one. */
  async #agree(old?: QcapSession): Promise<QcapSession> {
    const keys = await crypto.subtle.generateKey({ name: "ECDH", namedCurve: "P-256" }, false, ["deriveBits"]);
    const publicKey = new Uint8Array(await crypto.subtle.exportKey("raw", keys.publicKey));
    const request: HandshakeRequest = {
      client_pubkey: toBase64Url(publicKey),
      client: {
        platform: "web",
        app_version: version,
        sdk_version: "morvane-web/qcap-1",
        install_id: getWebInstallId(),
      },
    };
    const body = new TextEncoder().encode(JSON.stringify(request));
    const url = this.#gateway + (old ? RENEW_PATH : HANDSHAKE_PATH);
    const signature = old && (await signatureHeaders(old, { method: "POST", path: pathOf(url), query: "", body }));
    const response = await httpFetch(url, {
      method: "POST",
      headers: { "Content-Type": "application/json", ...signature },
      body,
      signal: AbortSignal.timeout(HANDSHAKE_TIMEOUT_MS),
    });
    const envelope = parseEnvelope(await response.text());
    const answer = handshakeAnswer(envelope?.data);
    if (!response.ok || !isQcapSuccessEnvelope(envelope) || !answer) {
      throw new QcapEnvelopeError(response.status, envelope);
    }
    const serverKey = fromBase64Url(answer.server_pubkey);
    const salt = fromBase64Url(answer.salt);
    if (serverKey?.length !== 65 || serverKey[0] !== 4 || !salt) throw new Error("invalid QCAP server public key");
    return {
      token: answer.qcap_token,
      key: await deriveSigningKey(keys.privateKey, serverKey, salt),
      expiresAt: Date.now() + answer.expires_in * 1000,
      skewSec: clockAheadBy(answer.server_time),
    };
  }
}

const pathOf = (url: string) => upstreamQcapPath(new URL(url).pathname);

export async function deriveSigningKey(
  privateKey: CryptoKey,
  serverKey: Uint8Array<ArrayBuffer>,
  salt: Uint8Array<ArrayBuffer>,
): Promise<CryptoKey> {
  const curve = { name: "ECDH", namedCurve: "P-256" };
  const server = await crypto.subtle.importKey("raw", serverKey, curve, false, []);
  const shared = await crypto.subtle.deriveBits({ name: "ECDH", public: server }, privateKey, 256);
  const secret = await crypto.subtle.importKey("raw", shared, "HKDF", false, ["deriveKey"]);
  return crypto.subtle.deriveKey(
    { name: "HKDF", hash: "SHA-256", salt, info: new TextEncoder().encode(HKDF_INFO) },
    secret,
    { name: "HMAC", hash: "SHA-256", length: 256 },
    false,
    ["sign"],
  );
}

type Signature = { timestamp: string; nonce: string; signature: string };

export async function sign(
  { key, skewSec }: QcapSession,
  request: Omit<SignedParts, "timestamp" | "nonce">,
): Promise<Signature> {
  const stamp = { timestamp: String(nowInSeconds() + skewSec), nonce: hexNonce(16) };
  return { ...stamp, signature: await signCanonical(key, { ...request, ...stamp }) };
}

export async function signatureHeaders(
  session: QcapSession,
  request: Omit<SignedParts, "timestamp" | "nonce">,
): Promise<Record<string, string>> {
  const { timestamp, nonce, signature } = await sign(session, request);
  return {
    [SIGNING_HEADERS.protocol]: PROTOCOL,
    [SIGNING_HEADERS.token]: session.token,
    [SIGNING_HEADERS.timestamp]: timestamp,
    [SIGNING_HEADERS.nonce]: nonce,
    [SIGNING_HEADERS.signature]: signature,
  };
}
