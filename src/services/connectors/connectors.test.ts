import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { deriveConnectorAccountRowState, deriveConnectorProviderAccountState } from "./account-state.ts";
import {
  connectorAuthorizationCancelPath,
  connectorAuthorizationRoute,
  connectorAuthorizationStatusPath,
  feishuAuthorizationContinuation,
} from "./authorization-rules.ts";
import {
  connectorCatalogConfirmationConnection,
  connectorCatalogConfirmationTargetForAuthorization,
  connectorCatalogConfirmationTargetFromAuthorizationStatus,
} from "./confirmation-target.ts";
import { classifyConnectorFreshnessError } from "./freshness/failures.ts";
import type { ConnectorFreshnessIdentity, ConnectorFreshnessResource } from "./freshness/keys.ts";
import { fitting } from "./freshness/limits.ts";
import { ConnectorFreshnessStore, loadConnectorFreshResource } from "./freshness/store.ts";
import { isOpenableAddress } from "./launcher/open-address.ts";
import { type ConnectorAccount, type ConnectorProvider, readProviders } from "./records.ts";

const BASE = "/agent/v1/api/connectors";
const state = "state-0123456789";

test.each([
  [undefined, undefined, "external_oauth"],
  [undefined, "browser_session_qr", "desktop_web_session"],
  ["oauth", "oauth_redirect", "external_oauth"],
  ["oauth", "browser_session_qr", "unsupported"],
  ["web_session", undefined, "desktop_web_session"],
  ["web_session", "oauth_redirect", "unsupported"],
  ["device_local", undefined, "unsupported"],
])("an attempt of the type %s with the flow %s is %s", (auth_type, auth_flow, route) => {
  const kind = { ...(auth_type && { auth_type }), ...(auth_flow && { auth_flow }) };
  expect(connectorAuthorizationRoute(kind)).toBe(route);
});

test.each<[address: string, kind: object, path: string | undefined]>([
  [`https://evil.example${BASE}/oauth-states/${state}/cancel`, {}, `${BASE}/oauth-states/${state}/cancel`],
  [`${BASE}/auth-sessions/${state}/cancel`, {}, `${BASE}/auth-sessions/${state}/cancel`],
  [`${BASE}/auth-sessions/${state}/cancel`, { auth_flow: "oauth_redirect" }, undefined],
  [`${BASE}/oauth-states/${state}/cancel?all=1`, {}, undefined],
  [`${BASE}/oauth-states/another/cancel`, {}, undefined],
  ["", {}, undefined],
])("%s cancels at %s", (cancel_url, kind, path) => {
  expect(connectorAuthorizationCancelPath({ state, cancel_url, ...kind })).toBe(path);
});

test("what became of an attempt is asked only of that attempt", () => {
  const ask = (status_url?: string) => connectorAuthorizationStatusPath({ state, ...(status_url && { status_url }) });
  expect(ask(`https://a.example${BASE}/oauth-states/${state}/status?v=1`)).toBe(
    `${BASE}/oauth-states/${state}/status?v=1`,
  );
  for (const other of [undefined, "/elsewhere", `${BASE}/oauth-states/another/status`]) {
    expect(ask(other)).toBe(`${BASE}/auth-sessions/${state}/status`);
  }
});

const begun = {
  state,
  authorize_url: "",
  expires_at: "2030-01-01T00:10:00Z",
  authorization_method: "feishu_app_registration",
  requested_provider_id: "lark",
};
const waits = {
  state,
  provider_id: "lark",
  status: "pending",
  authorization_step: "user_authorization",
  authorization_method: "device_code",
  expires_at: "2030-01-01T00:10:00Z",
  authorize_url: "https://accounts.larksuite.com/oauth/v1/device/verify?flow_id=1",
};
test.each<[what: string, change: object, outcome: string | undefined]>([
  ["goes on", {}, waits.authorize_url],
  ["hasn't changed", { authorization_step: "application" }, undefined],
  ["is another attempt's", { state: "another-0123456789" }, "feishu_authorization_state_mismatch"],
  ["is the other service's", { provider_id: "feishu" }, "feishu_authorization_state_mismatch"],
  ["outlives the attempt", { expires_at: "2030-01-01T00:10:01Z" }, "feishu_authorization_deadline_invalid"],
  ["is over", { expires_at: "2029-01-01T00:00:00Z" }, "feishu_authorization_deadline_invalid"],
  [
    "leads elsewhere",
    { authorize_url: waits.authorize_url.replace("larksuite", "evil") },
    "feishu_authorization_url_invalid",
  ],
  [
    "leads to the other service",
    { authorize_url: waits.authorize_url.replace("larksuite.com", "feishu.cn") },
    "feishu_authorization_url_invalid",
  ],
  ["has a fragment", { authorize_url: `${waits.authorize_url}#a` }, "feishu_authorization_url_invalid"],
])("an attempt at Lark that %s", (_, change, outcome) => {
  const now = Date.parse("2030-01-01T00:00:00Z");
  const next = () => feishuAuthorizationContinuation(begun, { ...waits, ...change }, now)?.authorize_url;
  if (outcome?.startsWith("feishu_")) expect(next).toThrow(outcome);
  else expect(next()).toBe(outcome);
});

test.each([
  ["https://a.example/", true],
  ["http://127.0.0.1:80/", true],
  ["http://localhost/", true],
  ["http://a.example/", false],
  ["https://me:pw@a.example/", false],
  ["javascript:alert(1)", false],
  ["data:text/html,x", false],
])("the authorization page %s is opened: %s", (address, opens) => expect(isOpenableAddress(address)).toBe(opens));

const account = (id: string, more: Partial<ConnectorAccount> = {}): ConnectorAccount => ({
  id,
  provider_id: "mail",
  account_alias: id,
  account_external_id: `x-${id}`,
  status: "active",
  scopes: [],
  ...more,
});
const mail = (...connections: ConnectorAccount[]) =>
  ({ id: "mail", name: "Mail", connections, capabilities: [] }) as unknown as ConnectorProvider;

test.each<[what: string, provider: ConnectorProvider, offered: object | undefined]>([
  ["no account", mail(), { kind: "authorize", accountSelection: "current" }],
  ["an expired one", mail(account("a", { status: "expired" })), { kind: "reauthorize", connectionId: "a" }],
  ["a revoked one", mail(account("a", { unified_state: "revoked" })), { kind: "authorize", accountSelection: "fresh" }],
  ["two", mail(account("a"), account("b")), { kind: "authorize", accountSelection: "fresh" }],
  ["one in a new state", mail(account("a"), account("b", { status: "odd" })), undefined],
])("a service with %s offers one next step", (_, provider, offered) => {
  expect(deriveConnectorProviderAccountState(provider).primaryAuthorization).toEqual(offered);
});

test("only a revoked or broken account can be deleted", () => {
  const can = (status: string) => {
    const { canRevoke, canDelete } = deriveConnectorAccountRowState(account("a", { status }));
    return [canRevoke, canDelete];
  };
  expect([can("active"), can("expired"), can("revoked"), can("odd")]).toEqual([
    [true, false],
    [true, true],
    [false, true],
    [false, false],
  ]);
});

test("a new account is one that wasn't there; a renewed one is the same with a newer credential", () => {
  const before = mail(account("a", { credential_generation: 4 }));
  const fresh = connectorCatalogConfirmationTargetForAuthorization(before, {
    kind: "authorize",
    accountSelection: "fresh",
  })!;
  const find = (target: typeof fresh, ...now: ConnectorAccount[]) =>
    connectorCatalogConfirmationConnection(target, [mail(...now)])?.id;
  expect([find(fresh, account("a")), find(fresh, account("a"), account("b"))]).toEqual([undefined, "b"]);

  const renewed = connectorCatalogConfirmationTargetForAuthorization(before, {
    kind: "reauthorize",
    connectionId: "a",
  })!;
  expect(find(renewed, account("a", { credential_generation: 4 }))).toBeUndefined();
  expect(find(renewed, account("a", { credential_generation: 5 }))).toBe("a");
  expect(find(renewed, account("a", { credential_generation: 5, account_external_id: "other" }))).toBeUndefined();
  const told = { connection_id: "a", credential_generation: 6 };
  const expected = connectorCatalogConfirmationTargetFromAuthorizationStatus(renewed, told);
  expect(find(expected, account("a", { credential_generation: 5 }))).toBeUndefined();
  expect(find(expected, account("a", { credential_generation: 6 }))).toBe("a");
});

test("a damaged, huge or hostile record hides only itself", () => {
  const good = (id: number) => ({ id: `s${id}`, name: `Service ${id}`, connections: [] });
  const rows: unknown[] = Array.from({ length: 125 }, (_, id) => good(id));
  rows.splice(
    3,
    0,
    { id: 5 },
    { ...good(900), description: "x".repeat(900_000), capabilities: Array(9000).fill("y") },
    null,
  );
  rows.push(
    { ...good(901), connections: Array.from({ length: 9000 }, (_, id) => ({ id: `c${id}` })) },
    { id: "x".repeat(9000), name: "x" },
  );
  const read = readProviders({ providers: rows })!.providers;
  expect(read).toHaveLength(127);
  expect(fitting(read).length).toBeGreaterThanOrEqual(126);
});

const identity = (deviceId = "d1"): ConnectorFreshnessIdentity => ({
  principalId: "a:session:1",
  accountId: "a",
  region: "Global",
  endpoint: "https://cloud.example/",
  clientType: "desktop",
  capabilityFingerprint: "",
  deviceId,
});
const catalogue: ConnectorFreshnessResource = { kind: "catalog" };
const rows = [{ id: "mail" }];
const MINUTE = 60_000;

test("whoever reads what somebody else then begins to read, too, has the later answer", async () => {
  const later = Promise.withResolvers<typeof rows>();
  const answers = [Promise.resolve([]), later.promise].map((answer) =>
    loadConnectorFreshResource(identity(), catalogue, () => answer),
  );
  // The first answer has come by then.
  setTimeout(() => later.resolve(rows), 1);
  await vi.advanceTimersByTimeAsync(1);
  const fresh = { status: "fresh", data: rows };
  expect(await Promise.all(answers)).toMatchObject([fresh, fresh]);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("data grows stale after 15 minutes and goes after 30, with word of it each time", () => {
  const store = new ConnectorFreshnessStore();
  const heard = vi.fn();
  store.resolveSuccess(store.begin(identity(), catalogue), rows);
  store.subscribe(heard);
  const status = () => store.read(identity(), catalogue);
  vi.advanceTimersByTime(15 * MINUTE - 1);
  expect([status()?.status, heard.mock.calls.length]).toEqual(["fresh", 0]);
  vi.advanceTimersByTime(1);
  expect([status()?.status, status()?.data, heard.mock.calls.length]).toEqual(["stale", rows, 1]);
  vi.advanceTimersByTime(15 * MINUTE);
  expect([status()?.status, status()?.data, heard.mock.calls.length]).toEqual(["failed", undefined, 2]);
});

test("data doesn't stay fresh for hours after the clock was set back", () => {
  const store = new ConnectorFreshnessStore();
  store.resolveSuccess(store.begin(identity(), catalogue), rows);
  vi.setSystemTime(Date.now() - 60 * 24 * 60 * MINUTE);
  vi.advanceTimersByTime(15 * MINUTE);
  const { status, data } = store.read(identity(), catalogue) ?? {};
  expect([status, data, vi.getTimerCount()]).toEqual(["stale", rows, 1]);
});

test("what was asked before a later question, or for somebody else, is dropped", () => {
  const store = new ConnectorFreshnessStore();
  const [first, second] = [store.begin(identity(), catalogue), store.begin(identity(), catalogue)];
  expect([store.resolveSuccess(second, rows), store.resolveSuccess(first, [])]).toEqual([true, false]);
  const late = store.begin(identity(), catalogue);
  store.begin(identity("d2"), catalogue);
  store.begin(identity(), catalogue);
  expect(store.resolveSuccess(late, rows)).toBe(false);
  expect(store.read(identity("d2"), catalogue)).toBeUndefined();
});

test.each<[what: string, error: unknown, kind: string, keeps: boolean]>([
  ["a time-out", new Error("The operation was aborted due to timeout"), "timeout", true],
  ["a lost network", new TypeError("Failed to fetch"), "network", true],
  ["a broken cloud", Object.assign(new Error("x"), { status: 502 }), "server", true],
  ["a refusal", Object.assign(new Error("x"), { status: 401 }), "unauthorized", false],
  ["a bug", new Error("x"), "unknown", false],
])("%s is told, and old data stays only where another try may work", (_, error, kind, keeps) => {
  const store = new ConnectorFreshnessStore();
  store.resolveSuccess(store.begin(identity(), catalogue), rows);
  store.resolveFailure(store.begin(identity(), catalogue), error);
  const { status, data, error: told } = store.read(identity(), catalogue) ?? {};
  expect([status, data, told?.kind]).toEqual([keeps ? "stale" : "failed", keeps ? rows : undefined, kind]);
});

test("a cancelled reading changes nothing, and no secret gets into what is told", () => {
  const store = new ConnectorFreshnessStore();
  store.resolveSuccess(store.begin(identity(), catalogue), rows);
  const cancelled = store.resolveFailure(store.begin(identity(), catalogue), new DOMException("Aborted", "AbortError"));
  expect([cancelled, store.read(identity(), catalogue)?.status]).toEqual([false, "fresh"]);
  const { diagnostic } = classifyConnectorFreshnessError(new Error(`token=s3cr3t-value ${"é".repeat(900)}`));
  expect(diagnostic).not.toContain("s3cr3t");
  expect(new TextEncoder().encode(diagnostic).length).toBeLessThanOrEqual(512);
});

test("only the confirmation that holds a resource makes it fresh again", () => {
  const store = new ConnectorFreshnessStore();
  store.markPendingConfirmation(identity(), catalogue, undefined, "one");
  const status = () => store.read(identity(), catalogue)?.status;
  store.resolveSuccess(store.begin(identity(), catalogue), rows);
  expect(status()).toBe("pending_confirmation");
  expect(store.resolveConfirmationSuccess(store.begin(identity(), catalogue), rows, "two")).toBe(false);
  expect(store.resolveConfirmationSuccess(store.begin(identity(), catalogue), rows, "one")).toBe(true);
  expect(status()).toBe("fresh");
  store.markPendingConfirmation(identity(), catalogue, undefined, "three");
  store.clearPendingConfirmation(identity(), catalogue, "three");
  expect(status()).toBe("stale");
});

test("a result that is too large is refused whole, and the memory stays small", () => {
  const store = new ConnectorFreshnessStore();
  store.resolveSuccess(store.begin(identity(), catalogue), rows);
  store.resolveSuccess(
    store.begin(identity(), catalogue),
    Array(129)
      .fill(0)
      .map(() => ({})),
  );
  expect(store.read(identity(), catalogue)).toMatchObject({
    status: "stale",
    data: rows,
    error: { kind: "limit_exceeded" },
  });
  const resource = (agentId: string) => ({ kind: "policy", agentId }) as const;
  for (let at = 0; at < 70; at++) {
    vi.advanceTimersByTime(1);
    store.resolveSuccess(store.begin(identity(), resource(String(at))), rows);
  }
  const kept = Array.from({ length: 70 }, (_, at) => store.read(identity(), resource(String(at)))).filter(Boolean);
  expect([kept.length, store.read(identity(), catalogue)]).toEqual([64, undefined]);
});
