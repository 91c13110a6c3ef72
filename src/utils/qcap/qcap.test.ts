import { afterEach, expect, test, vi } from "vitest";
import { fromBase64Url, toBase64Url } from "#shared/base64.ts";
import { SIGNING_VECTORS } from "#shared/cloud-signing-vectors.ts";
import { cloudForTest } from "#test/support/cloud.ts";
import { cloudClockAhead, prepareTunnelMintSignature, qcapFetch, qcapJSON, resetQcapSession } from "./index.ts";
import type { QcapJsonInit } from "./index.ts";
import { canonicalQuery, signCanonical, upstreamQcapPath } from "./signature.ts";
import { deriveSigningKey } from "./signing-session.ts";

const HANDSHAKE = "POST /api/vorn/v1/client-auth/handshake";
const RENEW = "POST /api/vorn/v1/client-auth/renew";
const CHALLENGE = "POST /api/vorn/v1/auth/challenge/init";

afterEach(() => {
  resetQcapSession();
  vi.useRealTimers();
});

const challenge = (more: QcapJsonInit = {}) =>
  qcapJSON("POST", "/api/vorn/v1/auth/challenge/init", { body: { action: "password_login" }, ...more });

test("key agreement and signatures give the known answers", async () => {
  const { clientPublicKey, clientPrivateKeyHex, serverPublicKey, saltHex, requests, ...stamp } = SIGNING_VECTORS;
  const hex = (digits: string) => new Uint8Array(Buffer.from(digits, "hex"));
  const point = fromBase64Url(clientPublicKey) ?? new Uint8Array();
  const privateKey = await crypto.subtle.importKey(
    "jwk",
    {
      kty: "EC",
      crv: "P-256",
      d: toBase64Url(hex(clientPrivateKeyHex)),
      x: toBase64Url(point.subarray(1, 33)),
      y: toBase64Url(point.subarray(33)),
    },
    { name: "ECDH", namedCurve: "P-256" },
    false,
    ["deriveBits"],
  );
  const key = await deriveSigningKey(privateKey, fromBase64Url(serverPublicKey) ?? new Uint8Array(), hex(saltHex));
  for (const { method, path, query, canonicalQuery: expected, body, signature } of requests) {
    const canonical = canonicalQuery(new URLSearchParams(query.map(([name, value]) => [name, value])));
    const { timestamp, nonce } = { ...stamp, timestamp: String(stamp.timestamp) };
    const parts = { method, path, query: canonical, body: new TextEncoder().encode(body), timestamp, nonce };
    expect([canonical, await signCanonical(key, parts)]).toEqual([expected, signature]);
  }
});

test.each([
  ["/__morvane_cloud", "/"],
  ["/__morvane_us/api/vorn/v1/me", "/api/vorn/v1/me"],
  ["/__morvane_cn/", "/"],
  ["/__morvane_cnx/api", "/__morvane_cnx/api"],
])("the gateway receives %s as %s", (path, upstream) => expect(upstreamQcapPath(path)).toBe(upstream));

test("two calls that start together share one handshake and sign by themselves", async () => {
  const { asked, world } = await cloudForTest();
  await Promise.all([challenge(), challenge()]);
  expect(asked()).toEqual([HANDSHAKE, CHALLENGE, CHALLENGE]);
  const [, first, second] = world.journal.entries.map(({ details }) => details);
  expect(first?.["tokenId"]).toBe(second?.["tokenId"]);
  expect(first?.["nonce"]).not.toBe(second?.["nonce"]);
});

test("a call whose signature was refused is signed anew and sent once more", async () => {
  const { asked, cloud } = await cloudForTest();
  await challenge();
  cloud.clockOffset = 300;
  await challenge();
  expect(cloudClockAhead()).toBeGreaterThan(200);
  await challenge();
  cloud.dropSigningSessions();
  await Promise.all([challenge(), challenge()]);
  cloud.fail(CHALLENGE, { code: "unauthorized", reason: "QCAP_REPLAY" });
  await challenge({ repeatable: true });
  expect(asked().slice(2, 5)).toEqual([`${CHALLENGE} QCAP_CLOCK_SKEW`, CHALLENGE, CHALLENGE]);
  expect(asked().slice(5, 10).sort()).toEqual([
    CHALLENGE,
    CHALLENGE,
    `${CHALLENGE} QCAP_TOKEN_INVALID`,
    `${CHALLENGE} QCAP_TOKEN_INVALID`,
    HANDSHAKE,
  ]);
  expect(asked().slice(10)).toHaveLength(2);
});

test("a call that the gateway had got before isn't sent again, unless it may run twice", async () => {
  const { asked, cloud } = await cloudForTest();
  const isCopy = { code: "unauthorized", reason: "QCAP_REPLAY" } as const;
  cloud.fail(CHALLENGE, isCopy);
  await expect(challenge()).rejects.toMatchObject({ reason: "QCAP_REPLAY", mayHaveRun: true });
  expect(asked()).toEqual([HANDSHAKE, expect.stringContaining(CHALLENGE)]);
  cloud.fail(CHALLENGE, isCopy);
  await challenge({ headers: { "idempotency-key": "order-1" } });
  expect(asked()).toHaveLength(4);
});

test("a session is renewed before it ends, and replaced when the gateway has given it up", async () => {
  const { asked, cloud } = await cloudForTest();
  vi.useFakeTimers({ toFake: ["Date"] });
  const later = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);
  await challenge();
  later(3550);
  await Promise.all([challenge(), challenge()]);
  expect(asked().slice(2)).toEqual([RENEW, CHALLENGE, CHALLENGE]);
  later(3590);
  cloud.fail(RENEW, { code: "unavailable", reason: "BUSY" });
  await expect(challenge()).rejects.toMatchObject({ status: 503, reason: "BUSY" });
  later(60);
  await challenge();
  expect(asked().slice(5)).toEqual([RENEW, `${RENEW} QCAP_TOKEN_EXPIRED`, HANDSHAKE, CHALLENGE]);
});

test("a computer whose clock is set two hours on, or back again, goes on talking to the cloud", async () => {
  const { cloud } = await cloudForTest();
  vi.useFakeTimers({ toFake: ["Date"] });
  const setClock = (seconds: number) => {
    vi.setSystemTime(Date.now() + seconds * 1000);
    // The cloud's own clock goes on as before.
    cloud.clockOffset -= seconds;
  };
  await challenge();
  setClock(7200);
  await challenge();
  setClock(-7200);
  await challenge();
});

test("who gives up doesn't end the handshake that others wait for", async () => {
  const { cloud, world } = await cloudForTest();
  cloud.fail(HANDSHAKE, { hold: "handshake" });
  const impatient = new AbortController();
  const [gone, patient] = [
    qcapJSON("POST", "/api/vorn/v1/auth/challenge/init", {
      body: { action: "password_login" },
      signal: impatient.signal,
    }),
    challenge(),
  ];
  await world.holds.held("handshake");
  impatient.abort();
  await expect(gone).rejects.toMatchObject({ name: "AbortError" });
  world.holds.release("handshake");
  await expect(patient).resolves.toMatchObject({ type: "slider" });
});

test("a refusal reaches the caller whole", async () => {
  const { cloud } = await cloudForTest();
  const { access_token: token } = cloud.signIn("demo@example.com");
  const me = (init = {}) =>
    qcapFetch("get", "/api/vorn/v1/me?b=2", { query: { a: ["3", "1 ü"], none: null }, ...init });
  expect((await me({ headers: { authorization: `Bearer ${token}` } })).status).toBe(200);
  const refused = await me();
  expect([refused.status, await refused.json()]).toEqual([
    401,
    expect.objectContaining({ code: "unauthorized", reason: "AUTH_TOKEN_INVALID" }),
  ]);
  cloud.fail("GET /api/vorn/v1/me", { code: "rate_limited", reason: "BUSY", meta: { retry_after: 3 } });
  await expect(qcapJSON("GET", "/api/vorn/v1/me")).rejects.toMatchObject({
    name: "QcapEnvelopeError",
    status: 429,
    code: "rate_limited",
    meta: { retry_after: 3 },
    requestId: expect.stringMatching(/^req_/) as string,
  });
});

test("a device can get its tunnel token with the signature that was made for it", async () => {
  const { cloud } = await cloudForTest();
  const { access_token: token } = cloud.signIn("demo@example.com");
  const authorization = await prepareTunnelMintSignature(" MVT1 ");
  const answer = await fetch(`${cloud.url}/api/vorn/v1/devices/MVT1/tunnel/token`, {
    method: "POST",
    body: "{}",
    headers: {
      authorization: `Bearer ${token}`,
      "x-morvane-protocol": authorization.protocol,
      "x-morvane-token": authorization.token,
      "x-morvane-ts": authorization.timestamp,
      "x-morvane-nonce": authorization.nonce,
      "x-morvane-sig": authorization.signature,
    },
  });
  expect(answer.status).toBe(200);
  for (const sn of [" ", "x".repeat(129)]) {
    await expect(prepareTunnelMintSignature(sn)).rejects.toThrow("TUNNEL_DEVICE_SN_REQUIRED");
  }
});
