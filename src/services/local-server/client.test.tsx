import { expect, onTestFinished, test, vi } from "vitest";
import { clearAllAuthState } from "#src/services/account/index.ts";
import { SessionBoundaryError, tokenStorage } from "#src/utils/session/index.ts";
import type { HomeOptions } from "#sim/home.ts";
import { newWorld } from "#sim/world.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { createLocalServerClient } from "./client.ts";
import { isContractMismatchActive, useContractMismatchStore } from "./contract-mismatch.ts";
import { activateDeviceSession, invalidateDeviceSession } from "./device-session.ts";
import { clearLocalServerTokens, primeLocalServerAuthToken } from "./auth/device-tokens.ts";
import { ContractVersionMismatchError, DeviceUnboundError, LocalTransportError } from "./errors.ts";
import { offerWebService } from "#test/support/web-service.ts";

const EXCHANGE = "POST /api/v1/auth/exchange";
const NAME = "GET /api/v1/device/info";
const SESSIONS = "GET /api/v1/chat/sessions";
const CREATE = "POST /api/v1/chat/agents/main/sessions";

async function connected(options?: HomeOptions) {
  const page = await signedInPage(options);
  const { host, sn, port } = page.device;
  const client = createLocalServerClient(host, sn, port);
  activateDeviceSession(client, tokenStorage.getUserSub());
  return { ...page, client };
}

test("one exchange gives a token to all clients of the device", async () => {
  const { device, client, asked } = await connected();
  const other = createLocalServerClient(device.host, device.sn, device.port);
  await Promise.all([client.listAllChatSessions(), other.listAllChatSessions()]);
  await other.listAllChatSessions();
  expect(asked()).toEqual([`${EXCHANGE} 200`, ...Array<string>(3).fill(`${SESSIONS} 200`)]);
  expect(client.getAuthToken()).toBe(other.getAuthToken());
});

test("what is kept of an agent's channels ends with the device's token", async () => {
  const { client, asked } = await connected();
  const summary = () => client.getChannelSummary("main", { allowCache: true });
  await summary();
  await summary();
  clearLocalServerTokens();
  await summary();
  const once = [`${EXCHANGE} 200`, "GET /api/v1/channel/summary 200"];
  expect(asked()).toEqual([...once, ...once]);
});

test.each([9, -9])("a computer whose clock is %i hours ahead works with its device", async (hours) => {
  const { client, asked } = await connected({ world: newWorld(() => Date.now() - hours * 3_600_000) });
  await client.listAllChatSessions();
  await client.listAllChatSessions();
  expect(asked()).toEqual([`${EXCHANGE} 200`, `${SESSIONS} 200`, `${SESSIONS} 200`]);
});

test("a chat connects with a token that still holds after the computer's clock was set back", async () => {
  const { client, asked } = await connected();
  await client.buildChatWsUrl("main");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await client.buildChatWsUrl("main");
  await client.buildChatWsUrl("main");
  expect(asked().filter((line) => line.startsWith(EXCHANGE))).toHaveLength(2);
});

test("a read outlasts a device that is busy for a moment; a write is sent once", async () => {
  const { device, client, asked } = await connected();
  await client.ensureAuth();
  const busy = { status: 503, json: { error: { code: "DRAINING" } }, headers: { "retry-after": "2" } };
  device.fail(SESSIONS, busy);
  device.fail(SESSIONS, busy);
  device.fail(CREATE, busy);
  expect(await client.listAllChatSessions()).not.toHaveLength(0);
  await expect(client.createChatSession("main")).rejects.toMatchObject({
    name: "LocalServerError",
    code: "DRAINING",
    httpStatus: 503,
    retryAfter: "2",
  });
  const sent = ["503", "503", "200"].map((status) => `${SESSIONS} ${status}`);
  expect(asked().slice(1)).toEqual([...sent, `${CREATE} 503`]);
});

test.each([
  ["a sign-out", clearAllAuthState],
  ["a switch to another device", () => invalidateDeviceSession("device-switch", "MVT2")],
])("%s drops what a read answers later, and says that nobody knows whether a write ran", async (_, end) => {
  const { home, device, client } = await connected();
  await client.ensureAuth();
  device.fail(SESSIONS, { hold: "read" });
  device.fail(CREATE, { hold: "write" });
  device.fail("POST /api/v1/file/list", { hold: "question" });
  const calls = [client.listAllChatSessions(), client.getFileList("/"), client.createChatSession("main")];
  const holds = ["read", "question", "write"];
  await Promise.all(holds.map((name) => home.world.holds.held(name)));
  end();
  for (const name of holds) home.world.holds.release(name);
  const [read, question, write] = await Promise.allSettled(calls);
  expect([read, question]).toMatchObject([1, 2].map(() => ({ reason: new SessionBoundaryError() })));
  expect(write).toMatchObject({
    reason: { message: "session boundary crossed after mutation dispatch", requestMayHaveReachedServer: true },
  });
});

test("a window takes over the token of another one, if it is for the same device and installation", async () => {
  const { home, device, client } = await connected();
  await client.ensureAuth();
  const token = client.getAuthToken() ?? "";
  clearLocalServerTokens();
  expect(primeLocalServerAuthToken(home.devices[1]?.sn ?? "", token)).toBe(false);
  expect(primeLocalServerAuthToken(device.sn.toLowerCase(), token)).toBe(true);
  expect(client.getAuthToken()).toBe(token);
  localStorage.removeItem("morvane_app_instance_id");
  expect(primeLocalServerAuthToken(device.sn, token)).toBe(false);
});

test("a device that forgot its tokens is read from with a new one; a write is left to its caller", async () => {
  const { device, client, asked } = await connected();
  await client.ensureAuth();
  device.forgetOwner();
  await client.listAllChatSessions();
  // Another device at its address would refuse the token as well.
  const renewed = [`${NAME} 200`, `${EXCHANGE} 200`];
  expect(asked()).toEqual([`${EXCHANGE} 200`, `${SESSIONS} 401`, ...renewed, `${SESSIONS} 200`]);
  device.forgetOwner();
  await expect(client.createChatSession("main")).rejects.toMatchObject({ httpStatus: 401 });
  await client.createChatSession("main");
  expect(asked().slice(5)).toEqual([`${CREATE} 401`, ...renewed, `${CREATE} 200`]);
  // The envelope may say it alone.
  const sofar = asked().length;
  device.fail(SESSIONS, { status: 200, json: { code: 401, msg: "" } });
  await client.listAllChatSessions();
  expect(asked().slice(sofar)).toEqual([`${SESSIONS} 200`, ...renewed, `${SESSIONS} 200`]);
  // It can also be the account's cloud token that the device can't use.
  const refused = { status: 401, json: { code: 401 }, headers: { "x-morvane-cloud-auth-error": "scope_insufficient" } };
  device.fail(SESSIONS, refused);
  await expect(client.listAllChatSessions()).rejects.toMatchObject({ cloudAuthReason: "scope_insufficient" });
  expect(asked().at(-1)).toBe(`${SESSIONS} 401`);
  // A device that takes no token isn't asked for ever.
  for (let refused = 0; refused < 2; refused += 1) device.fail(SESSIONS, { status: 401 });
  await expect(client.listAllChatSessions()).rejects.toMatchObject({ httpStatus: 401 });
});

test("what keeps a token from being handed out is told as what it is", async () => {
  const { home, device, client, asked } = await connected();
  const failed = () => client.listAllChatSessions().catch((error: unknown) => error);
  device.fail(EXCHANGE, { status: 403, json: { code: 10_041, data: { reason: "device_unbound" } } });
  expect(await failed()).toEqual(new DeviceUnboundError(device.sn));
  device.fail(EXCHANGE, { status: 403, json: { code: 10_041, msg: "not yours" } });
  expect(await failed()).toMatchObject({ name: "LocalServerError", code: 10_041 });
  device.fail(EXCHANGE, { status: 200, json: { code: 200, data: { access_token: "t", expires_at: 5 } } });
  expect(await failed()).toMatchObject({ transportCode: "invalid_response" });
  device.lan = false;
  await device.settled();
  expect(await failed()).toMatchObject({ name: "LocalTransportError", requestMayHaveReachedServer: false });
  device.lan = true;
  await device.settled();
  // The cloud token that the device refuses is replaced once.
  device.fail(EXCHANGE, {
    status: 401,
    json: { code: 401 },
    headers: { "x-morvane-cloud-auth-error": "token_missing" },
  });
  expect(await failed()).toBeInstanceOf(Array);
  expect(asked().slice(-3)).toEqual([`${EXCHANGE} 401`, `${EXCHANGE} 200`, `${SESSIONS} 200`]);
  expect(home.world.journal.entries.some(({ path }) => path.endsWith("/auth/refresh"))).toBe(true);
});

test("a caller waits for a token only as long as it likes", async () => {
  const { home, device, client, asked } = await connected();
  device.fail(EXCHANGE, { hold: "exchange" });
  const patient = client.listAllChatSessions();
  await home.world.holds.held("exchange");
  await expect(client.ensureAuth({ timeoutMs: 1 })).rejects.toMatchObject({
    transportCode: "timeout",
    requestMayHaveReachedServer: false,
  });
  home.world.holds.release("exchange");
  await patient;
  expect(asked()).toEqual([`${EXCHANGE} 200`, `${SESSIONS} 200`]);
});

test("conversations of a device with another chat contract can be read, not written", async () => {
  const { device, client } = await connected();
  device.contractVersion = 5;
  expect(await client.listAllChatSessions()).not.toHaveLength(0);
  const refusal = { code: "contract_version_mismatch", server_contract_version: 5 };
  device.fail("GET /api/v1/chat/sessions", { status: 200, json: refusal });
  expect(await client.listAllChatSessions()).not.toHaveLength(0);
  expect(useContractMismatchStore.getState().mismatch).toEqual({ serverContractVersion: 5 });
  await expect(client.createChatSession("main")).rejects.toEqual(new ContractVersionMismatchError(5));
  device.contractVersion = 4;
  await client.listAllChatSessions();
  expect(isContractMismatchActive()).toBe(false);
});

/** A device that only the host reaches, through a tunnel. */
async function behindTunnel() {
  const page = await signedInPage();
  const { device } = page;
  const { sn, tunnel } = device;
  device.lan = false;
  await device.settled();
  const addresses = [{ host: "127.0.0.1", port: tunnel.api }];
  await desktop?.deviceConnections?.syncBindings?.(0, 1, [{ sn, shape: "device", addresses, peerId: null }]);
  return { ...page, client: createLocalServerClient(device.host, sn, undefined, true) };
}

test("a clock that is set back while a request is on its way doesn't spoil it", async () => {
  const { home, device, client } = await behindTunnel();
  await client.ensureAuth();
  device.forgetOwner();
  device.fail(EXCHANGE, { hold: "exchange" });
  const listed = client.listAllChatSessions();
  await home.world.holds.held("exchange");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  home.world.holds.release("exchange");
  expect(await listed).not.toHaveLength(0);
});

test("the host carries the requests of its own devices, over whatever way leads there", async () => {
  const { home, device, client } = await behindTunnel();
  const { sn, tunnel } = device;
  expect(await client.getDeviceInfo()).toMatchObject({ device_sn: sn });
  home.world.otherForms = true;
  expect(await client.getDeviceInfo()).toMatchObject({ device_sn: sn });
  home.world.otherForms = false;
  const picture = await client.request("/api/v1/device/info", { raw: true, maxBytes: 5, truncateToMaxBytes: true });
  expect([await picture.text(), picture.headers.get("x-morvane-truncated")]).toEqual(['{"cod', "1"]);
  expect((await client.request("/api/v1/device/info", { raw: true, maxBytes: 5 })).status).toBe(413);
  expect(await client.buildChatWsUrl()).toMatch(`ws://127.0.0.1:${tunnel.api}/ws/chat?token=`);
  expect(home.world.journal.entries.filter(({ at, route }) => at === sn && route !== "tunnel")).toEqual([]);
});

test("the chat's socket opens at the address that the client builds", async () => {
  const { client } = await connected();
  const session = await client.createChatSession("main");
  const address = await client.buildChatWsUrl("main", session.id);
  expect(Object.fromEntries(new URL(address).searchParams)).toEqual({
    token: client.getAuthToken(),
    client: "desktop",
    client_version: expect.any(String),
    contract_version: "4",
    session_id: session.id,
  });
  expect(await client.buildChatWsUrl("a b", "draft-1")).toMatch(/&agent_id=a\+b$/);
  const socket = new WebSocket(address);
  onTestFinished(() => socket.close());
  const first = await new Promise<MessageEvent>((resolve) => socket.addEventListener("message", resolve));
  expect(JSON.parse(String(first.data))).toMatchObject({ type: "capabilities", data: { contract_version: 4 } });
});

test("the device's web service carries requests, and repeats only what it refused before it ran", async () => {
  const { device, client, asked } = await connected();
  device.bridge = true;
  const rejections: string[] = [];
  // Both requests hear of their refusal before either has a new token.
  const bothRefused = Promise.withResolvers<void>();
  let refusals = 0;
  offerWebService({
    admits: () => Promise.resolve(true),
    carry: async ({ client: { baseUrl }, path, method, headers, body, onDispatch }) => {
      onDispatch();
      const response = await fetch(`${baseUrl}/bridge${path}`, { method, headers, ...(body && { body }) });
      const authRejectedBeforeExecution = response.headers.has("x-morvane-auth-rejection");
      if (authRejectedBeforeExecution && ++refusals === 2) bothRefused.resolve();
      if (authRejectedBeforeExecution) await bothRefused.promise;
      return { response, authRejectedBeforeExecution };
    },
  });
  const create = () =>
    client.rawFetch({
      path: "/api/v1/chat/agents/main/sessions",
      method: "post",
      body: {},
      withAuth: true,
      onDispatch: () => rejections.push("dispatched"),
      onAuthRejected: () => rejections.push("rejected"),
    });
  await client.ensureAuth();
  const bridged = "POST /bridge/api/v1/chat/agents/main/sessions";
  device.fail(bridged, "reject-before-execution");
  device.fail(bridged, "reject-before-execution");
  await Promise.all([create(), create()]);
  expect(rejections.filter((step) => step === "rejected")).toHaveLength(2);
  expect(asked().filter((line) => line.startsWith(EXCHANGE))).toHaveLength(2);
  expect(
    asked()
      .filter((line) => line.startsWith(bridged))
      .toSorted(),
  ).toEqual(["200", "200", "401", "401"].map((status) => `${bridged} ${status}`));
  device.fail(bridged, { status: 401, json: { code: 401 } });
  await expect(create()).rejects.toMatchObject({ httpStatus: 401 });
  device.fail(bridged, "reset");
  await expect(create()).rejects.toBeInstanceOf(LocalTransportError);
});
