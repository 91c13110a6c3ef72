import { createECDH, createHash, createHmac, hkdfSync, randomBytes, timingSafeEqual } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { HKDF_INFO, PROTOCOL, SIGNATURE_PREFIX, SIGNING_HEADERS, SIGNING_REFUSALS } from "#shared/cloud-protocol.ts";
import type { HandshakeAnswer } from "#shared/cloud-protocol.ts";
import type { Incoming } from "../http/serve.ts";
import { Refusal } from "./envelopes.ts";

const SESSION_LIFE_S = 3600;
/** Requests that were signed before a renew may still be under way. */
const OLD_TOKEN_GRACE_S = 30;
const ALLOWED_CLOCK_DIFFERENCE_S = 60;
const NONCE_MEMORY_S = 300;

type SigningSession = {
  id: string;
  key: Buffer;
  expiresAt: number;
  /** Set by a renew: from then on the token is unknown. */
  forgottenAt: number;
  /** Nonces with their time, oldest first. */
  nonces: Map<string, number>;
};

export type SignedBy = { tokenId: string; timestamp: number; nonce: string };

/** The signing sessions of one gateway. Times are seconds since 1970. */
export class SigningSessions {
  readonly #sessions = new BoundedMap<string, SigningSession>(10_000);
  #opened = 0;

  open(clientKey: string, now: number, renewed?: SignedBy): HandshakeAnswer {
    const salt = randomBytes(32);
    const agreed = agreeOnKey(Buffer.from(clientKey, "base64url"), randomPrivateKey(), salt);
    if (!agreed) throw new Refusal("bad_request", SIGNING_REFUSALS.keyInvalid);
    for (const session of this.#sessions.values()) {
      if (session.id === renewed?.tokenId) session.forgottenAt = now + OLD_TOKEN_GRACE_S;
    }
    const token = randomBytes(32).toString("base64url");
    this.#opened += 1;
    this.#sessions.set(token, {
      id: `signing-${this.#opened}`,
      key: agreed.key,
      expiresAt: now + SESSION_LIFE_S,
      forgottenAt: Infinity,
      nonces: new Map(),
    });
    return {
      server_pubkey: agreed.serverPublicKey.toString("base64url"),
      salt: salt.toString("base64url"),
      qcap_token: token,
      expires_in: SESSION_LIFE_S,
      server_time: now,
    };
  }

  /** Who signed the request. Refuses, in this order, whatever makes the signature worthless. */
  check(incoming: Incoming, now: number): SignedBy {
    const header = (name: keyof typeof SIGNING_HEADERS) => {
      const value = incoming.headers[SIGNING_HEADERS[name].toLowerCase()];
      return typeof value === "string" ? value : "";
    };
    const [protocol, token, timestamp, nonce, signature] = [
      header("protocol"),
      header("token"),
      header("timestamp"),
      header("nonce"),
      header("signature"),
    ];
    if (!protocol || !token || !timestamp || !nonce || !signature) refuse("headerMissing");
    if (protocol !== PROTOCOL) throw new Refusal("upgrade_required", SIGNING_REFUSALS.protocolUnknown);
    const session = this.#sessions.get(token);
    if (!session || session.forgottenAt <= now) refuse("tokenUnknown");
    if (session.expiresAt <= now) refuse("tokenExpired");
    if (!sameText(signature, signatureOf(session.key, { ...incoming, timestamp, nonce }))) refuse("signatureWrong");
    if (!(Math.abs(Number(timestamp) - now) <= ALLOWED_CLOCK_DIFFERENCE_S)) refuse("clockSkew", { server_time: now });
    forgetOldNonces(session.nonces, now);
    if (session.nonces.has(nonce)) refuse("replay");
    session.nonces.set(nonce, now);
    return { tokenId: session.id, timestamp: Number(timestamp), nonce };
  }

  /** As after a restart of the gateway: no token is known any more. */
  forgetAll(): void {
    this.#sessions.clear();
  }
}

function refuse(why: keyof typeof SIGNING_REFUSALS, meta?: Record<string, unknown>): never {
  throw new Refusal("unauthorized", SIGNING_REFUSALS[why], meta);
}

function forgetOldNonces(nonces: Map<string, number>, now: number): void {
  for (const [nonce, seenAt] of nonces) {
    if (now - seenAt < NONCE_MEMORY_S) return;
    nonces.delete(nonce);
  }
}

function randomPrivateKey(): Buffer {
  const pair = createECDH("prime256v1");
  pair.generateKeys();
  return pair.getPrivateKey();
}

/** The signing key that both ends derive; undefined when the client's key isn't an uncompressed point of the curve. */
export function agreeOnKey(
  clientPublicKey: Buffer,
  serverPrivateKey: Buffer,
  salt: Buffer,
): { serverPublicKey: Buffer; sharedSecret: Buffer; key: Buffer } | undefined {
  if (clientPublicKey.length !== 65 || clientPublicKey[0] !== 4) return undefined;
  const pair = createECDH("prime256v1");
  pair.setPrivateKey(serverPrivateKey);
  try {
    const sharedSecret = pair.computeSecret(clientPublicKey);
    const key = Buffer.from(hkdfSync("sha256", sharedSecret, salt, HKDF_INFO, 32));
    return { serverPublicKey: pair.getPublicKey(), sharedSecret, key };
  } catch {
    return undefined;
  }
}

export function signatureOf(
  key: Buffer,
  request: Pick<Incoming, "method" | "path" | "query" | "body"> & { timestamp: string; nonce: string },
): string {
  const text = [
    PROTOCOL,
    request.method.toUpperCase(),
    request.path,
    canonicalQuery(request.query),
    createHash("sha256").update(request.body).digest("hex"),
    request.timestamp,
    request.nonce,
  ].join("\n");
  return SIGNATURE_PREFIX + createHmac("sha256", key).update(text).digest("base64url");
}

export function canonicalQuery(query: URLSearchParams): string {
  const pairs = [...query].sort(([a, x], [b, y]) => compare(a, b) || compare(x, y));
  return new URLSearchParams(pairs).toString();
}

const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

function sameText(a: string, b: string): boolean {
  const [left, right] = [Buffer.from(a), Buffer.from(b)];
  return left.length === right.length && timingSafeEqual(left, right);
}
