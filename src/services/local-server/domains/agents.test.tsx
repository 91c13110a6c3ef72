import { afterEach, expect, test, vi } from "vitest";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { clearLocalServerTokens } from "../auth/device-tokens.ts";
import { call, run } from "../device-call.ts";

const CREATE = "POST /api/v1/agent/agents";
const OPERATION = "GET /api/v1/agent/create-operations/op-1";
const ada = { id: "a1", name: "Ada" };

afterEach(() => void vi.restoreAllMocks());

/** An order that the device takes, with what it says of it at each look. */
async function ordered(...looks: object[]) {
  const home = await clientForTest();
  for (const look of looks) home.answer(OPERATION, { operation_id: "op-1", ...look });
  home.device.fail(CREATE, { status: 202, json: { code: 200, data: { state: "pending", operation_id: "op-1" } } });
  // The pauses between its looks take no time; how long it waits for an answer stays true.
  const wait = globalThis.setTimeout;
  vi.spyOn(globalThis, "setTimeout").mockImplementation((run, ms = 0) => wait(run, ms > 1000 ? ms : 0));
  return { ...home, create: () => home.client.createAgent({ name: "Ada" }, { idempotencyKey: "op-1" }) };
}

test("an agent that takes longer is waited for, whatever single looks come to", async () => {
  const { answer, create, asked } = await ordered(
    { state: "pending" },
    { state: "odd" },
    { state: "succeeded", agent_id: "a1" },
  );
  answer("GET /api/v1/agent/agents/a1", ada);
  expect(await create()).toEqual(ada);
  expect(asked()).toHaveLength(5);
});

test.each([
  [
    { state: "failed", error_code: 20_010 },
    { name: "LocalServerError", code: 20_010, message: "Agent creation failed" },
  ],
  [{ state: "failed" }, { name: "LocalServerError", code: 500 }],
])("an order that came to nothing says so: %o", async (look, failure) => {
  const { create } = await ordered(look);
  await expect(create()).rejects.toMatchObject(failure);
});

test("what isn't known to be made is never reported as made, nor as surely not made", async () => {
  const { client, device, answer } = await clientForTest();
  const create = (options = {}) => client.createAgent({ name: "Ada" }, options);
  expect(await create()).toMatchObject({ name: "Ada" });

  const invalid = { transportCode: "invalid_response", requestMayHaveReachedServer: true };
  answer(CREATE, { id: "", name: "Ada" });
  await expect(create()).rejects.toMatchObject({ ...invalid, message: "invalid agent creation response" });
  answer(CREATE, { state: "pending", operation_id: "other" });
  await expect(create({ idempotencyKey: "op-1" })).rejects.toMatchObject(invalid);
  device.fail(CREATE, "lost-answer");
  await expect(create()).rejects.toMatchObject({ requestMayHaveReachedServer: true });

  clearLocalServerTokens();
  globalThis.localStorage.clear();
  const dispatched: string[] = [];
  await expect(create({ onDispatch: () => dispatched.push("sent") })).rejects.toThrow("sign-in required");
  expect(dispatched).toEqual([]);
});

test("addresses hold ids as they are, each in its own segment, and nothing that is empty", async () => {
  const { client, asked } = await clientForTest();
  const outcomes = [
    () => client.getAgentConfig("a/../b", "soul.md"),
    () => client.getAgentModelState("a b"),
    () => client.getLocalSkillFileContent("s", "my notes.md"),
    () => client.listProducedFiles("a b", { cursor: "", q: "", before: 0, category: "all" }),
    () => client.getAgent(".."),
    () => client.deleteAgent(""),
  ].map((ask) => ask().catch((error: Error) => error.message));
  expect((await Promise.all(outcomes)).slice(4)).toEqual(
    Array(2).fill("an id is missing in the address of a device call"),
  );
  expect(asked().toSorted()).toEqual([
    "GET /api/v1/agent/agents/a%2F..%2Fb/configs/SOUL.MD",
    "GET /api/v1/agent/model-state?agent_id=a+b&scope=agent",
    "GET /api/v1/chat/agents/a%20b/produced-files?before=0",
    "GET /api/v1/skills/s/file?path=my%20notes.md",
  ]);
});

test("an avatar that is too large isn't sent", async () => {
  const { client, asked } = await clientForTest();
  const large = new Blob([new Uint8Array(2 * 1024 * 1024 + 1)]);
  await expect(client.uploadAgentAvatar("main", large)).rejects.toThrow("Agent avatar image must be 2 MB or smaller");
  expect(asked()).toEqual([]);
});

test("who gives up a call is free at once, also while the device's token is on its way", async () => {
  const { client, asked } = await clientForTest();
  const waiting = { ...client, ensureAuth: () => new Promise<void>(() => {}) };
  const given = new AbortController();
  const outcomes = [{ signal: given.signal }, { events: { signal: given.signal } }].map((options) =>
    run(waiting, call("GET", "/api/v1/system/status", options)),
  );
  given.abort();
  for (const outcome of outcomes) await expect(outcome).rejects.toMatchObject({ name: "AbortError" });
  expect(asked()).toEqual([]);
});

test("what older devices lack is told from what went wrong", async () => {
  const { client, device } = await clientForTest();
  const path = "/api/v1/agent/agents/main/sessions/s";
  device.fail(`PUT ${path}/model`, { status: 404 });
  await expect(client.setSessionModel("main", "s", "pro")).rejects.toMatchObject({
    name: "SessionModelNotSupportedError",
  });
  device.fail(`POST ${path}/runtime/prewarm`, { status: 404, json: { code: 404, error: { type: "unsupported" } } });
  expect(await client.prewarmSessionRuntime("main", "s", "pro")).toEqual({
    session_id: "s",
    model_id: "pro",
    prewarmed: false,
  });
  device.fail("GET /api/v1/chat/sessions", { status: 404, json: { code: 404, error: { type: "not_found" } } });
  await expect(client.listAllChatSessions()).rejects.toMatchObject({ name: "AllChatSessionsNotSupportedError" });
  device.fail("GET /api/v1/channel/chat-created", { status: 200, json: { code: 404, msg: "not found" } });
  expect(await client.getChatCreatedChannel("main", "slack")).toBeUndefined();
  const TRANSFERS = "GET /api/v1/agent-import/transfers";
  device.fail(TRANSFERS, { status: 404, json: { code: 404, msg: "no such transfer" } });
  expect(await client.getAgentImportTransferFlow("t")).toBeUndefined();
  device.fail(TRANSFERS, { status: 200, json: { code: 200, msg: "" } });
  expect(await client.getAgentImportTransferFlow("t")).toBeUndefined();
  device.fail(TRANSFERS, { status: 404 });
  await expect(client.getAgentImportTransferFlow("t")).rejects.toMatchObject({ httpStatus: 404 });
  const gone = client.getAgentModelState("main", { isCurrent: () => false });
  await expect(gone).rejects.toBeInstanceOf(SessionBoundaryError);
});
