import { createHash, createHmac, randomBytes, randomUUID, timingSafeEqual } from "node:crypto";
import { AI_RESOURCE, AI_SCOPE, DEVICE_RESOURCE, DEVICE_SCOPE } from "#shared/cloud-protocol.ts";
import type { AiTokenBundle, VornTokenBundle } from "#shared/cloud-protocol.ts";
import { count, readJson, record, text } from "#shared/readers.ts";
import type { ReadBy } from "#shared/readers.ts";
import { Refusal } from "./envelopes.ts";
import type { Account, CloudState, Session } from "./state.ts";

const ACCESS_LIFE_S = 3600;
const REFRESH_LIFE_S = 30 * 24 * 3600;
const MAX_REFRESH_TOKENS = 5000;

const claims = record({ sub: text(), aud: text(), scope: text(), sid: text(), jti: text(), iat: count, exp: count });
export type Claims = ReadBy<typeof claims>;

/** What the client of another sign-in said about itself, and when it was last seen. */
export type SessionSeed = { daysAgo: number; device_name: string; platform: string; client_name: string };

/** Issues and checks the tokens of one cloud. Times are seconds since 1970. */
export class Tokens {
  readonly #state: CloudState;
  readonly #now: () => number;
  /** Access tokens don't outlive the run; clients then refresh. */
  readonly #secret = randomBytes(32);

  constructor(state: CloudState, now: () => number) {
    this.#state = state;
    this.#now = now;
  }

  startSession(account: Account): string {
    const id = randomUUID();
    this.#state.sessions.push({ id, owner: account.id, startedAt: this.#now() });
    return id;
  }

  /** A sign-in of some days ago. */
  addSession(owner: Account, { daysAgo, ...details }: SessionSeed): void {
    const seenAt = this.#now() - daysAgo * 86_400;
    const startedAt = seenAt - 86_400;
    this.#state.sessions.push({ id: randomUUID(), owner: owner.id, startedAt, seenAt, details });
    const login = { result: "success", login_method: "password", ip_masked: "203.0.•.•", ...details };
    this.#state.loginRecords.unshift({ id: randomUUID(), owner: owner.id, createdAt: startedAt, details: login });
  }

  sessionsOf(owner: string): Session[] {
    return this.#state.sessions.filter((session) => session.owner === owner);
  }

  /** What the client says about itself once it is signed in. */
  describe(id: string, details: Session["details"]): void {
    const session = this.#state.sessions.find((one) => one.id === id);
    if (session && details) session.details = details;
  }

  deviceBundle(account: Account, session: string): VornTokenBundle {
    return {
      access_token: this.#accessToken(account, session, DEVICE_RESOURCE, DEVICE_SCOPE),
      refresh_token: this.#refreshToken(session, DEVICE_RESOURCE),
      expires_in: ACCESS_LIFE_S,
      ...(!account.noAiBundle && { ai_cloud_token: this.aiBundle(account, session) }),
    };
  }

  aiBundle(account: Account, session: string): AiTokenBundle {
    return {
      access_token: this.#accessToken(account, session, AI_RESOURCE, AI_SCOPE),
      token_type: "Bearer",
      expires_in: ACCESS_LIFE_S,
      refresh_token: this.#refreshToken(session, AI_RESOURCE),
      refresh_token_expires_in: REFRESH_LIFE_S,
      scope: AI_SCOPE,
    };
  }

  /** The session and owner of a refresh token, which dies with this call. */
  redeem(token: string, resource: string): { session: string; owner: string } {
    const hash = hashOf(token);
    const found = this.#state.refreshTokens.find((known) => known.hash === hash);
    if (!found) throw new Refusal("unauthorized", "AUTH_TOKEN_INVALID");
    if (found.resource !== resource) throw new Refusal("unauthorized", "INVALID_GRANT");
    this.#state.refreshTokens = this.#state.refreshTokens.filter((known) => known !== found);
    if (found.expiresAt <= this.#now()) throw new Refusal("unauthorized", "AUTH_TOKEN_EXPIRED");
    return { session: found.session, owner: this.#ownerOf(found.session) };
  }

  /** The claims of a bearer that still holds. */
  check(bearer: string | undefined): Claims {
    const [head = "", body = "", signature = ""] = (bearer ?? "").split(".");
    const expected = Buffer.from(this.#signatureOf(`${head}.${body}`));
    const given = Buffer.from(signature);
    const read =
      given.length === expected.length && timingSafeEqual(given, expected)
        ? readJson(Buffer.from(body, "base64url").toString("utf8"), claims)
        : undefined;
    if (!read) throw new Refusal("unauthorized", "AUTH_TOKEN_INVALID");
    if (read.exp <= this.#now()) throw new Refusal("unauthorized", "AUTH_TOKEN_EXPIRED");
    this.#ownerOf(read.sid);
    return read;
  }

  /** The claims behind a bearer that was made for this device alone. */
  checkFor(device: string, bearer: string | undefined): Claims {
    const [head = "", body = ""] = (bearer ?? "").split(".");
    const token = `${head}.${body}.${this.#signatureOf(`${head}.${body}`)}`;
    const expected = Buffer.from(narrowed(token, device));
    const given = Buffer.from(bearer ?? "");
    if (given.length !== expected.length || !timingSafeEqual(given, expected))
      throw new Refusal("unauthorized", "AUTH_TOKEN_INVALID");
    return this.check(token);
  }

  /** Ends the sessions of an account, or those that the test picks. How many ended. */
  revoke(owner: string, picks: (session: string) => boolean = () => true): number {
    const ended = new Set(
      this.#state.sessions.filter((session) => session.owner === owner && picks(session.id)).map(({ id }) => id),
    );
    this.#state.sessions = this.#state.sessions.filter(({ id }) => !ended.has(id));
    this.#state.refreshTokens = this.#state.refreshTokens.filter(({ session }) => !ended.has(session));
    return ended.size;
  }

  #ownerOf(session: string): string {
    const found = this.#state.sessions.find(({ id }) => id === session);
    if (!found) throw new Refusal("unauthorized", "AUTH_TOKEN_REVOKED");
    found.seenAt = this.#now();
    return found.owner;
  }

  #accessToken(account: Account, sid: string, aud: string, scope: string): string {
    const iat = this.#now();
    const body: Claims = { sub: account.id, aud, scope, sid, jti: randomUUID(), iat, exp: iat + ACCESS_LIFE_S };
    const signed = `${encoded({ alg: "HS256", typ: "JWT" })}.${encoded(body)}`;
    return `${signed}.${this.#signatureOf(signed)}`;
  }

  #signatureOf(signed: string): string {
    return createHmac("sha256", this.#secret).update(signed).digest("base64url");
  }

  #refreshToken(session: string, resource: string): string {
    const token = `rt_${randomBytes(32).toString("hex")}`;
    const expiresAt = this.#now() + REFRESH_LIFE_S;
    this.#state.refreshTokens.push({ hash: hashOf(token), session, resource, expiresAt });
    if (this.#state.refreshTokens.length > MAX_REFRESH_TOKENS) this.#state.refreshTokens.shift();
    return token;
  }
}

/**
 * What a client makes of its token for a device. In place of the signature it has the device, signed with the whole token:
 * the cloud can make that again, and nobody else gets from it to the token.
 */
export function narrowed(token: string, device: string): string {
  const said = [...token.split(".").slice(0, 2), Buffer.from(device).toString("base64url")].join(".");
  return `${said}.${createHmac("sha256", token).update(said).digest("base64url")}`;
}

const encoded = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");
const hashOf = (token: string) => createHash("sha256").update(token).digest("hex");
