import { expect, test } from "vitest";
import { readStartRequest } from "#shared/connector-web-session.ts";
import { validateCapturedPayload } from "./captured-payload.ts";
import {
  validateAuthorizeData,
  validateClaimData,
  validateCompletionData,
  validateGatewayBaseURL,
} from "./cloud-answers.ts";
import { shellHTML } from "./header-page.ts";
import { ConnectorWebSessionManager } from "./manager.ts";
import { createNASWebSessionPolicy, nasAdapter } from "./nas.ts";
import {
  allowedWeReadURL,
  createWeReadWebSessionPolicy,
  normalizeWeReadCapturedCookies,
  stripWeReadCookiesOutsideCanonicalOrigin,
} from "./weread.ts";

const request = {
  version: 1,
  attempt_id: "0b5a9c1e-1111-4abc-9def-0123456789ab",
  gateway_base_url: "https://cloud.example/",
  owner_access_token: "token",
  provider_id: "weread",
  flow: "authorize",
  client_capability: "connector_web_session_v1",
  client_capability_version: "1",
};

test.each<[what: string, change: object, accepted: boolean]>([
  ["as it should be", {}, true],
  ["to renew an account", { flow: "reauthorize", connection_id: "c1" }, true],
  ["to renew nothing", { flow: "reauthorize" }, false],
  ["with an account although it begins anew", { connection_id: "" }, false],
  ["with one field too many", { login: "https://evil.example" }, false],
  ["with its version as text", { version: "1" }, false],
  ["with another kind of id", { attempt_id: "0b5a9c1e-1111-1abc-9def-0123456789ab" }, false],
  ["with two words as token", { owner_access_token: "to ken" }, false],
  ["with a line break", { provider_id: "we\nread" }, false],
  ["that is too long", { source_url: `https://a.example/${"a".repeat(2048)}` }, false],
])("a start %s", (_, change, accepted) => {
  const given = { ...request, ...change };
  expect(readStartRequest(given)).toEqual(accepted ? given : undefined);
});

const gateways = new Set(["https://cloud.example"]);
test.each<[address: string, loopback: boolean, origin: string | undefined]>([
  [" https://cloud.example/ ", false, "https://cloud.example"],
  ["https://cloud.example/api", false, undefined],
  ["https://cloud.example/?a=1", false, undefined],
  ["https://me@cloud.example/", false, undefined],
  ["https://cloud.example.evil.example", false, undefined],
  ["http://127.0.0.1:81", true, "http://127.0.0.1:81"],
  ["http://127.0.0.1:81", false, undefined],
  ["http://127.0.0.1.evil.example", true, undefined],
])("the gateway %s is %s a cloud of ours: %s", (address, loopback, origin) => {
  expect(validateGatewayBaseURL(address, gateways, loopback)).toBe(origin);
});

const base = "https://cloud.example";
const now = Date.parse("2030-01-01T00:00:00Z");
const path = "/agent/v1/api/connectors/auth-sessions/s%2F1/";
const capability = { client_capability: "connector_web_session_v1", client_capability_version: "1" };
const opened = {
  state: "s/1",
  status_url: `${base}${path}status`,
  cancel_url: `${path}cancel`,
  claim_url: `${path}claim-completion`,
  authorize_url: "https://nas.example/",
  expires_at: "2030-01-01T00:05:00Z",
  auth_type: "web_session",
  auth_flow: "browser_session_qr",
  ...capability,
};
const claim = {
  state: "s/1",
  completion_capability: "right",
  completion_url: "/public/v1/api/connectors/auth-sessions/s%2F1/complete-web-session",
  expires_at: "2030-01-01T00:05:00Z",
  ...capability,
};
const done = {
  state: "s/1",
  provider_id: "weread",
  status: "active",
  connection_id: "c1",
  credential_generation: 1,
  connection_updated_at: "2030-01-01T00:01:00Z",
};

test("answers of the cloud that fit are taken", () => {
  expect(validateAuthorizeData(base, { ...opened, login_url: "" }, now)).toMatchObject({
    state: "s/1",
    statusPath: `${path}status`,
    loginURL: "https://nas.example/",
  });
  expect(validateClaimData(base, "s/1", claim, now)).toMatchObject({
    completionCapability: "right",
    timeLeft: 300_000,
  });
  expect(validateCompletionData("s/1", "weread", done)).toEqual({
    connection_id: "c1",
    credential_generation: 1,
    connection_updated_at: "2030-01-01T00:01:00Z",
  });
});

test.each<[what: string, change: object]>([
  ["another origin", { status_url: `https://evil.example${path}status` }],
  ["a query", { cancel_url: `${path}cancel?a=1` }],
  ["another attempt", { claim_url: path.replace("1", "2") + "claim-completion" }],
  ["another step", { claim_url: `${path}status` }],
  ["a time that has passed", { expires_at: "2029-12-31T23:59:59Z" }],
  ["another way to sign in", { auth_type: "oauth" }],
  ["an unknown flow", { auth_flow: "else" }],
  ["another version", { client_capability_version: "2" }],
  ["no page", { authorize_url: "" }],
])("an opened attempt with %s is refused", (_, change) => {
  expect(validateAuthorizeData(base, { ...opened, ...change }, now)).toBeUndefined();
});

test.each<object>([
  { state: "s/2" },
  { completion_capability: "ri ght" },
  { completion_url: claim.completion_url.replace("/public/", "/agent/") },
  { completion_url: "" },
  { expires_at: "soon" },
])("a claim with %j is refused", (change) => {
  expect(validateClaimData(base, "s/1", { ...claim, ...change }, now)).toBeUndefined();
});

test.each<object>([
  { state: "s/2" },
  { status: "pending" },
  { provider_id: "nas-web-connect" },
  { credential_generation: 0 },
  { credential_generation: "1" },
  { connection_id: undefined },
  { connection_updated_at: "now" },
  { error_code: "" },
])("a completion with %j is refused", (change) => {
  expect(validateCompletionData("s/1", "weread", { ...done, ...change })).toBeUndefined();
});

const headers = (count: number, length = 1) =>
  Object.fromEntries(Array.from({ length: count }, (_, at) => [`h${at}`, "x".repeat(length)]));
test.each<[payload: object, accepted: boolean]>([
  [{ cookie: "a=1", url: "https://a.example", verified_api_status: 599 }, true],
  [{ headers: headers(32) }, true],
  [{ headers: headers(33) }, false],
  [{ headers: headers(2, 8190) }, true],
  [{ headers: headers(2, 8191) }, false],
  [{ headers: { a: "" } }, false],
  [{ cookie: "" }, false],
  [{ verified_api_status: 99 }, false],
  [{ verified_api_status: 200.5 }, false],
  [{ password: "x" }, false],
])("a captured payload %#", (payload, accepted) => {
  expect(validateCapturedPayload(payload)).toEqual(accepted ? payload : undefined);
});

const cookie = (name: string, value: string) => ({ name, value });
test.each<[what: string, cookies: { name: string; value: string }[], header: string | undefined]>([
  ["complete", [cookie("x", "1"), cookie("wr_skey", " k "), cookie("wr_vid", "1")], "wr_vid=1; wr_skey=k"],
  ["without a key", [cookie("wr_vid", "1")], undefined],
  ["with two keys", [cookie("wr_vid", "1"), cookie("wr_skey", "a"), cookie("wr_skey", "b")], undefined],
  ["with a list as key", [cookie("wr_vid", "1"), cookie("wr_skey", "a;b")], undefined],
  ["with a long id", [cookie("wr_vid", "1".repeat(65)), cookie("wr_skey", "a")], undefined],
])("the cookies of WeRead %s", (_, cookies, header) => {
  expect(normalizeWeReadCapturedCookies(cookies)).toBe(header);
});

test.each<[address: string, asPage: boolean, asResource: boolean]>([
  ["https://weread.qq.com/a", true, true],
  ["https://cdn.weread.qq.com/a", false, true],
  ["https://weread.qq.com:8443/", false, false],
  ["https://me@weread.qq.com/", false, false],
  ["http://weread.qq.com/", false, false],
  ["https://notweread.qq.com/", false, false],
])("WeRead's page may load %s as a page: %s, as anything else: %s", (address, asPage, asResource) => {
  expect([allowedWeReadURL(address, true), allowedWeReadURL(address, false)]).toEqual([asPage, asResource]);
});

test("no other host gets the cookies of the sign-in", () => {
  const sent = { COOKIE: "wr_vid=1; other=ok; wr_skey", accept: "*" };
  const strip = stripWeReadCookiesOutsideCanonicalOrigin;
  expect(strip("https://weread.qq.com/a", sent)).toBe(sent);
  expect(strip("https://cdn.weread.qq.com/a", sent)).toEqual({ COOKIE: "other=ok", accept: "*" });
  // An absent header would be added again.
  expect(strip("https://cdn.weread.qq.com/a", { cookie: "wr_vid=1" })).toEqual({ cookie: "" });
});

test("a service is signed in to only where it can be", () => {
  expect(createWeReadWebSessionPolicy({ serverLoginURL: "https://weread.qq.com/" })).toBeUndefined();
  expect(createWeReadWebSessionPolicy({ serverLoginURL: "https://weread.qq.com/#login" })?.title).toBe("微信读书登录");
  expect(createNASWebSessionPolicy({ serverLoginURL: "https://me:pw@nas.example" })).toBeUndefined();
  expect(createNASWebSessionPolicy({ serverLoginURL: "file:///etc" })).toBeUndefined();
  const nas = createNASWebSessionPolicy({ serverLoginURL: "https://nas.example:5001/login" });
  expect(nas?.securityNotice).toBeUndefined();
  const may = (address: string) => nas?.isURLAllowed(address, "resource");
  expect([may("https://nas.example:5001/a"), may("https://nas.example/a"), may("http://nas.example:5001/a")]).toEqual([
    true,
    false,
    false,
  ]);
});

test("the page before a sign-in shows texts as texts", () => {
  const nas = createNASWebSessionPolicy({ serverLoginURL: `http://a.example/?a=1&b='2'"><b>` });
  const pages = ["en", "de"].map((language) => shellHTML(nas!, language));
  expect(pages.join("")).not.toMatch(/"><b>|<script/);
  expect(pages[0]).toContain("http://a.example/?a=1&amp;b=");
  expect(pages[0]).toContain(`<b>${nas?.title}</b><span class="warning">${nas?.securityNotice}</span>`);
  expect(pages[1]).toContain("<b>Beim NAS anmelden</b>");
});

test("no two services have the same name", () => {
  const options = { gateways, allowDevelopmentLoopback: false, isTrustedSender: () => true };
  const other = { openWindow: () => Promise.reject(new Error("none")), publishResult: () => {} };
  for (const adapters of [[nasAdapter, nasAdapter], [{ ...nasAdapter, providerID: "" }]]) {
    expect(() => new ConnectorWebSessionManager({ ...options, ...other, adapters })).toThrow("duplicate or invalid");
  }
});
