import { createHash } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import { AI_RESOURCE, AI_SCOPE, DEVICE_RESOURCE, DEVICE_SCOPE } from "#shared/cloud-protocol.ts";
import type { VornTokenBundle } from "#shared/cloud-protocol.ts";
import { newWorld } from "../world.ts";
import type { World } from "../world.ts";
import { startCloud } from "./start.ts";
import type { SimulatedCloud } from "./start.ts";
import { narrowed } from "./tokens.ts";
import { testClient } from "./test-client.ts";
import type { Answer } from "./test-client.ts";

const SN = "MVT0000000001";
const OLD = "MVT0000000002";
const login = {
  identifier: "ann@example.com",
  password: "tolv-demo-1",
  resource: DEVICE_RESOURCE,
  scope: DEVICE_SCOPE,
};

let time = Date.UTC(2026, 11, 30);
let cloud: SimulatedCloud;
let ask: Awaited<ReturnType<typeof testClient>>;
let world: World;
const later = (seconds: number) => (time += seconds * 1000);

beforeEach(async () => {
  world = newWorld(() => time);
  cloud = await startCloud({
    region: "Global",
    world,
    accounts: [
      { identifier: "ann@example.com", password: "tolv-demo-1", fixedCode: "246810", devices: [SN, OLD] },
      { identifier: "slider@example.com", password: "tolv-demo-1", challenge: "slider" },
      { identifier: "totp@example.com", password: "tolv-demo-1", fixedCode: "246810", challenge: "totp" },
    ],
    devices: [
      { sn: SN, name: "Study", lanIp: "127.1.0.2", port: 9090, peerId: "peer-1", identityKey: "k" },
      { sn: OLD },
    ],
  });
  ask = await testClient(cloud.url);
});
afterEach(() => cloud.close());

const outcome = ({ status, reason }: Answer) => `${status} ${reason ?? "ok"}`;
const bundleOf = ({ data }: Answer) => data as unknown as VornTokenBundle;
const post = async (path: string, body: unknown, asked?: Parameters<typeof ask>[3]) =>
  ask("POST", `/api/vorn/v1${path}`, body, asked);

test("a request with a worthless signature is refused in the order of the checks and has no effect", async () => {
  const used = "00112233445566778899aabbccddeeff";
  await post("/auth/login", login, { change: () => ({ nonce: used }) });
  const refusals: [string, Parameters<typeof ask>[3]][] = [
    ["401 QCAP_AUTH_MISSING", { change: () => ({ nonce: "" }) }],
    ["426 CLIENT_UPGRADE_REQUIRED", { change: () => ({ protocol: "morvane-qcap-0" }) }],
    ["401 QCAP_TOKEN_INVALID", { change: () => ({ token: "nobody's" }) }],
    ["401 QCAP_SIGNATURE_INVALID", { change: () => ({ signature: "v1:AAAA", timestamp: "1" }) }],
    ["401 QCAP_CLOCK_SKEW", { change: ({ timestamp }) => ({ timestamp: String(Number(timestamp) - 61) }) }],
    ["401 QCAP_CLOCK_SKEW", { change: () => ({ timestamp: "now" }) }],
    ["401 QCAP_REPLAY", { change: () => ({ nonce: used }) }],
  ];
  for (const [expected, asked] of refusals) {
    expect(outcome(await post("/auth/code-login/init", { identifier: login.identifier }, asked))).toBe(expected);
    expect(world.journal.entries.at(-1)).toMatchObject({ executed: false, reason: expected.slice(4) });
  }
  later(3600);
  expect(outcome(await post("/auth/login", login))).toBe("401 QCAP_TOKEN_EXPIRED");
  cloud.dropSigningSessions();
  expect(outcome(await post("/auth/login", login))).toBe("401 QCAP_TOKEN_INVALID");
});

test("a clock that runs ahead is told with the true time; a malformed body or address stops nothing", async () => {
  cloud.clockOffset = 300;
  const answer = await post("/auth/login", login);
  expect([outcome(answer), answer.meta]).toEqual(["401 QCAP_CLOCK_SKEW", { server_time: time / 1000 + 300 }]);
  cloud.clockOffset = 0;
  expect(outcome(await post("/auth/login", "{"))).toBe("400 REQUEST_VALIDATION_FAILED");
  expect(outcome(await post("/auth/login", { ...login, password: 7 }))).toBe("400 REQUEST_VALIDATION_FAILED");
  const key = { client_pubkey: Buffer.alloc(65, 4).toString("base64url") };
  expect(outcome(await post("/client-auth/renew", key))).toBe("400 QCAP_KEY_INVALID");
  expect(world.journal.unknown).toEqual([]);
  expect(outcome(await post("/auth/nothing-here", {}))).toBe("404 NOT_FOUND");
  expect(world.journal.unknown).toMatchObject([{ path: "/api/vorn/v1/auth/nothing-here", unknown: true }]);
  expect(outcome(await post("/auth/login", login))).toBe("200 ok");
});

test("tokens open what they are for, refresh once, and end with their session", async () => {
  expect(outcome(await post("/auth/login", { ...login, password: "wrong" }))).toBe("401 AUTH_TOKEN_INVALID");
  expect(outcome(await post("/auth/login", { ...login, identifier: "who" }))).toBe("400 INVALID_IDENTIFIER");
  const first = bundleOf(await post("/auth/login", login));
  const devices = async (bearer = "") => ask("GET", "/api/vorn/v1/devices?type=vornnas", undefined, { bearer });

  expect((await devices(first.access_token)).data).toMatchObject({
    items: [
      { deviceSn: SN, deviceName: "Study", lan_ip: "127.1.0.2", local_server_port: 9090, peer_id: "peer-1" },
      { deviceSn: OLD },
    ],
    total: 2,
  });
  expect(outcome(await devices())).toBe("401 AUTH_TOKEN_INVALID");
  expect(outcome(await devices(first.ai_cloud_token?.access_token))).toBe("401 AUTH_TOKEN_INVALID");
  expect(outcome(await devices(`${first.access_token.slice(0, -2)}xx`))).toBe("401 AUTH_TOKEN_INVALID");

  const refresh = async (refresh_token = "", resource = DEVICE_RESOURCE) =>
    post("/auth/refresh", { refresh_token, resource, scope: resource === AI_RESOURCE ? AI_SCOPE : DEVICE_SCOPE });
  expect(outcome(await refresh(first.refresh_token, AI_RESOURCE))).toBe("401 INVALID_GRANT");
  const second = bundleOf(await refresh(first.refresh_token));
  expect(outcome(await refresh(first.refresh_token))).toBe("401 AUTH_TOKEN_INVALID");
  expect(outcome(await refresh(second.ai_cloud_token?.refresh_token, AI_RESOURCE))).toBe("200 ok");

  cloud.revokeSessions(login.identifier);
  expect(outcome(await devices(second.access_token))).toBe("401 AUTH_TOKEN_REVOKED");
  const texts = JSON.stringify(world.journal.entries);
  expect(
    [first, second].some(
      ({ refresh_token, access_token }) => texts.includes(refresh_token) || texts.includes(access_token),
    ),
  ).toBe(false);
});

test("a device learns from the cloud whose bearer it was handed", async () => {
  const { access_token, ai_cloud_token } = cloud.signIn("ann@example.com");
  const stranger = cloud.signIn("slider@example.com");
  const [own, other, ai] = [access_token, stranger.access_token, ai_cloud_token?.access_token ?? ""].map((token) =>
    narrowed(token, SN),
  );
  const elsewhere = narrowed(access_token, "MVT0000000099");
  const verdicts = [own, other, ai, elsewhere, access_token, undefined].map(
    (one) => cloud.checkBearer(one, SN).verdict,
  );
  // An older cloud knows no key, and takes the token as it is.
  expect([access_token, own].map((one) => cloud.checkBearer(one, OLD).verdict)).toEqual(["owner", "token_missing"]);
  const none = "token_missing";
  expect(verdicts).toEqual(["owner", "unbound", "scope_insufficient", none, none, none]);
});

test("one-time codes sign in, create accounts, cool down and lock", async () => {
  const start = async (identifier: string) =>
    (await post("/auth/sign-in-or-up/init", { identifier })).data["flow_id"] as string;
  const flow_id = await start("new@example.com");
  expect((await post("/auth/sign-in-or-up/send", { flow_id })).data).toMatchObject({ cooldown: 60 });
  later(10);
  expect(await post("/auth/sign-in-or-up/send", { flow_id })).toMatchObject({
    status: 429,
    reason: "RATE_LIMIT_EXCEEDED",
    meta: { retry_after: 50 },
  });
  const code = cloud.outbox.at(-1)?.code;
  const weak = { flow_id, code, password: "short" };
  expect(outcome(await post("/auth/sign-in-or-up/verify", weak))).toBe("400 PASSWORD_POLICY_VIOLATION");
  expect(outcome(await post("/auth/sign-in-or-up/verify", { flow_id, code }))).toBe("200 ok");
  expect(outcome(await post("/auth/sign-in-or-up/verify", { flow_id, code }))).toBe("400 FLOW_INVALID");

  const known = await start("ann@example.com");
  await post("/auth/sign-in-or-up/send", { flow_id: known });
  const wrong = { flow_id: known, code: "000000" };
  const tries = [];
  for (let at = 0; at < 6; at += 1) tries.push(outcome(await post("/auth/sign-in-or-up/verify", wrong)));
  expect(tries).toEqual([...Array(4).fill("400 INVALID_CODE"), "400 FLOW_LOCKED", "400 FLOW_LOCKED"]);
});

test("a slider and an authenticator each let their user through", async () => {
  const slide = { ...login, identifier: "slider@example.com" };
  const demanded = await post("/auth/login", slide);
  expect([demanded.code, demanded.meta]).toEqual(["step_up_required", { type: "slider", action: "password_login" }]);
  const puzzle = (await post("/auth/challenge/init", { action: "password_login", identifier: slide.identifier })).data;
  const gap = Number(/<rect x="(\d+)"/.exec(decodeURIComponent(String(puzzle["background"])))?.[1]);
  const { challenge_id } = puzzle;
  expect(outcome(await post("/auth/challenge/verify", { challenge_id, x: gap + 9 }))).toBe("400 CHALLENGE_INVALID");
  const { challenge_pass } = (await post("/auth/challenge/verify", { challenge_id, x: gap + 2 })).data;
  expect(outcome(await post("/auth/login", { ...slide, challenge_id, challenge_pass }))).toBe("200 ok");

  const guess = { ...login, identifier: "totp@example.com", password: "wrong" };
  expect(outcome(await post("/auth/login", guess))).toBe("401 AUTH_TOKEN_INVALID");
  const stepUp = (await post("/auth/login", { ...login, identifier: "totp@example.com" })).meta as {
    step_up_id: string;
  };
  const { step_up_id } = stepUp;
  expect(outcome(await post("/auth/step-up/complete", { step_up_id }))).toBe("404 STEP_UP_TXN_NOT_FOUND");
  await post("/auth/challenge/verify", { step_up_id, code: "246810" });
  expect(outcome(await post("/auth/step-up/complete", { step_up_id }))).toBe("200 ok");
});

test("an address at Google isn't taken over without its owner's word", async () => {
  const code_verifier = "v".repeat(43);
  const redirect_uri = "http://127.0.0.1:7777/callback";
  const authorize = async (email: string) => {
    const query = new URLSearchParams({
      redirect_uri,
      state: "s",
      nonce: "n",
      code_challenge: createHash("sha256").update(code_verifier).digest("base64url"),
      code_challenge_method: "S256",
      as: email,
    });
    const { headers } = await fetch(`${cloud.url}/sim/google/consent?${query}`, { redirect: "manual" });
    const back = new URL(headers.get("location") ?? "");
    expect([back.origin, back.searchParams.get("state")]).toEqual(["http://127.0.0.1:7777", "s"]);
    return {
      provider: "google",
      authorization_code: back.searchParams.get("code"),
      code_verifier,
      redirect_uri,
      nonce: "n",
      link_social_identity: false,
      client_platform: "web",
      resource: DEVICE_RESOURCE,
      scope: DEVICE_SCOPE,
    };
  };
  const redeem = async (body: object) => post("/auth/social-token", body);

  expect(outcome(await redeem({ ...(await authorize("g@example.com")), code_verifier: "x" }))).toBe(
    "401 INVALID_GRANT",
  );
  expect(outcome(await redeem(await authorize("g@example.com")))).toBe("200 ok");
  const conflict = await redeem(await authorize("ann@example.com"));
  expect(outcome(conflict)).toBe("409 SOCIAL_ACCOUNT_LINKING_CONFLICT");
  const merge = { link_social_identity: true, expected_related_user_id: "somebody" };
  expect(outcome(await redeem({ ...(await authorize("ann@example.com")), ...merge }))).toBe(
    "409 SOCIAL_LINK_IDENTITY_MISMATCH",
  );
  merge.expected_related_user_id = (conflict.meta as { related_user_id: string }).related_user_id;
  expect(outcome(await redeem({ ...(await authorize("ann@example.com")), ...merge }))).toBe("200 ok");
  expect(outcome(await redeem(await authorize("ann@example.com")))).toBe("200 ok");
});
