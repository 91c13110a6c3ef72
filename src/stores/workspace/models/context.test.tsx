import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  activateDeviceSession,
  ContractVersionMismatchError,
  invalidateDeviceSession,
  LocalHttpError,
  LocalServerError,
  LocalTransportError,
} from "#src/services/local-server/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { useWorkspaceStore } from "../store.ts";
import { modelFailureAction } from "./failure-action.ts";
import { writeLastSelectedModel } from "./last-selected.ts";

const state = () => useWorkspaceStore.getState();

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(tokenStorage, "getRefreshToken").mockReturnValue("token");
});
afterEach(() => {
  state().scrub();
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  invalidateDeviceSession("disconnect");
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A connected device that answers with these, one after the other, and then with its models. */
function deviceAnswers(...answers: unknown[]) {
  const asked: [atMs: number, session: string | null][] = [];
  const getAgentModelState = async (_agent: string, { sessionId }: { sessionId: string | null }) => {
    asked.push([Date.now() - 1_000_000, sessionId]);
    const answer = await answers.shift();
    if (answer instanceof Error) throw answer;
    const models = ["pro", "max"].map((id) => ({ id, source: "cloud" }));
    return { models, default_model_id: "pro", effective_model_id: answer ?? "pro" };
  };
  const connect = () => {
    const device = { getAgentModelState, setSessionModel: async () => {} };
    const result = connectionTo("A", { deviceSn: "A", baseUrl: "http://127.0.0.1:1", ...device });
    activateDeviceSession(result.client, "u");
    useConnectionStore.setState({ phase: "connected", targetSn: "A", result });
  };
  connect();
  return { asked, connect };
}

const busy = (retryAfter?: string) => new LocalServerError(503, "", null, 503, undefined, undefined, retryAfter);

test("a device that fails is asked again, ever less often, until it has answered", async () => {
  const { asked } = deviceAnswers(busy(), busy(), busy());
  onTestFinished(state().retainAgentModelContext("main", "s"));
  await vi.advanceTimersByTimeAsync(0);
  expect(state()).toMatchObject({
    modelStateAvailability: "unavailable",
    modelStateFailureAction: "retry",
    modelStateNextRetryAt: 1_001_000,
    modelStateRetryAttempt: 1,
  });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked.map(([at]) => at)).toEqual([0, 1000, 3000, 8000]);
  expect(state()).toMatchObject({
    modelStateAvailability: "ready",
    modelStateNextRetryAt: null,
    selectedModelId: "pro",
  });
});

test("a clock that is set back while a device is left alone doesn't make that last for hours", async () => {
  const { asked } = deviceAnswers(busy());
  onTestFinished(state().retainAgentModelContext("main", "s"));
  await vi.advanceTimersByTimeAsync(0);
  vi.setSystemTime(Date.now() - 3 * 3_600_000);
  await vi.advanceTimersByTimeAsync(1000);
  expect([asked.length, state().modelStateAvailability]).toEqual([2, "ready"]);
});

test.each([busy("40"), new LocalHttpError(429, "40")])("%s: patience, also over a new connection", async (refusal) => {
  const { asked, connect } = deviceAnswers(refusal);
  onTestFinished(state().retainAgentModelContext("main", null));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await state().retryAgentModelContext()).toBe(false);
  connect();
  await vi.advanceTimersByTimeAsync(29_000);
  expect(state()).toMatchObject({ modelStateRetryRateLimited: true, modelStateNextRetryAt: 1_040_000 });
  await vi.advanceTimersByTimeAsync(1000);
  expect([asked, state().modelStateAvailability]).toEqual([
    [
      [0, null],
      [40_000, null],
    ],
    "ready",
  ]);
});

test("a message may ask a device that wants patience; what asks by itself still waits", async () => {
  const { asked } = deviceAnswers(busy("40"), busy());
  onTestFinished(state().retainAgentModelContext("main", "s"));
  await vi.advanceTimersByTimeAsync(5000);
  expect(await state().loadAgentModel("main", "s")).toBe(false);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked.map(([at]) => at)).toEqual([0, 5000, 40_000]);
});

test("what the user has to see to isn't tried again by itself", async () => {
  const { asked } = deviceAnswers(new LocalHttpError(403));
  onTestFinished(state().retainAgentModelContext("main", null));
  await vi.advanceTimersByTimeAsync(600_000);
  expect([asked.length, state().modelStateFailureAction]).toEqual([1, "permissions"]);
  expect(await state().retryAgentModelContext()).toBe(true);
  expect(state()).toMatchObject({ modelStateAvailability: "ready", modelStateFailureAction: "none" });
});

test("the newest viewer counts, a lost connection is waited for, and without a viewer nothing is asked", async () => {
  const { asked, connect } = deviceAnswers();
  const leave = state().retainAgentModelContext("main", "chat");
  const leaveDock = state().retainAgentModelContext("main", "dock");
  await vi.advanceTimersByTimeAsync(0);
  expect(state()).toMatchObject({ modelSelectionSessionId: "dock", modelStateAvailability: "ready" });
  leaveDock();
  await vi.advanceTimersByTimeAsync(0);
  expect(state()).toMatchObject({ modelSelectionSessionId: "chat", modelStateAvailability: "ready" });

  useConnectionStore.setState({ phase: "idle", result: null, targetSn: null });
  expect(state().modelStateAvailability).toBe("unavailable");
  connect();
  await vi.advanceTimersByTimeAsync(0);
  expect(state().modelStateAvailability).toBe("ready");
  leave();
  connect();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(asked.map(([, session]) => session)).toEqual(["chat", "dock", "chat", "chat"]);
});

test("a model that was chosen elsewhere shows when the window is used again, and stays when the device is busy", async () => {
  deviceAnswers("pro", "max", busy("40"));
  onTestFinished(state().retainAgentModelContext("main", "s"));
  await vi.advanceTimersByTimeAsync(0);
  for (const _answer of ["max", "busy"]) {
    window.dispatchEvent(new Event("focus"));
    await vi.advanceTimersByTimeAsync(0);
    expect(state()).toMatchObject({ selectedModelId: "max", modelStateAvailability: "ready" });
  }
});

test("a model that the user chooses while the device is slow to tell the one before it stays", async () => {
  const answer = Promise.withResolvers<string>();
  deviceAnswers("pro", answer.promise);
  onTestFinished(state().retainAgentModelContext("main", "s"));
  await vi.advanceTimersByTimeAsync(0);
  window.dispatchEvent(new Event("focus"));
  await state().setSelectedModel("max");
  answer.resolve("pro");
  await vi.advanceTimersByTimeAsync(0);
  expect(state().selectedModelId).toBe("max");
});

test("a model that was stored while the device told the one before it stays", async () => {
  const answer = Promise.withResolvers<string>();
  deviceAnswers("pro", answer.promise);
  onTestFinished(state().retainAgentModelContext("main", "s"));
  await vi.advanceTimersByTimeAsync(0);
  const late = state().fetchAgentModels("main", "s");
  await state().setSelectedModel("max", "main");
  answer.resolve("pro");
  expect([await late, state().selectedModelId, state().sessionModelByConv]).toEqual([true, "max", { s: "max" }]);
});

test("a change that fails before the models are there leaves the model in place", async () => {
  const answer = Promise.withResolvers<string>();
  deviceAnswers("pro", "pro", answer.promise);
  useWorkspaceStore.setState({ currentAgentId: "main" });
  for (const [agent, session] of [
    ["main", "s"],
    ["scout", null],
    ["main", "s"],
  ] as const) {
    onTestFinished(state().retainAgentModelContext(agent, session));
    await vi.advanceTimersByTimeAsync(0);
  }
  // This device can't take a model back.
  expect(await state().clearSessionModel("s")).toBe(false);
  answer.resolve("pro");
  await vi.advanceTimersByTimeAsync(0);
  expect(state().selectedModelId).toBe("pro");
});

test("a chat that begins before the device has told its models gets the one that was chosen last", async () => {
  vi.spyOn(tokenStorage, "getUserSub").mockReturnValue("u");
  writeLastSelectedModel("A", "main", "max");
  const [answer, never] = [Promise.withResolvers<string>(), new Promise(() => {})];
  deviceAnswers(answer.promise, never);
  onTestFinished(state().retainAgentModelContext("main", null));
  const begun = state().snapshotCloudDefaultModelForSession("main", "s");
  answer.resolve("pro");
  expect([await begun, state().sessionModelByConv]).toEqual([true, { s: "max" }]);

  onTestFinished(state().retainAgentModelContext("scout", null));
  const late = state().snapshotCloudDefaultModelForSession("scout", "t");
  await vi.advanceTimersByTimeAsync(2000);
  expect(await late).toBe(true);
});

const verdict = (lastErrorRetry: string) => new LocalServerError(1, "", null, 500, undefined, { lastErrorRetry });
const transport = (code: "timeout" | "invalid_response") => new LocalTransportError("", code, "request", 0, false);

test.each([
  ["sign-in", new Error("SESSION_EXPIRED")],
  ["upgrade", new ContractVersionMismatchError(5)],
  ["sign-in", new LocalHttpError(401)],
  ["upgrade", new LocalHttpError(426)],
  ["unsupported", new LocalHttpError(404)],
  ["unsupported", verdict("no_retry")],
  ["retry", verdict("retry_now")],
  ["retry", new LocalServerError(91_011, "", null, 200)],
  ["unsupported", new LocalServerError(1, "", null, 200)],
  ["retry", new LocalHttpError(429)],
  ["retry", transport("timeout")],
  ["unsupported", transport("invalid_response")],
  ["retry", new DOMException("", "AbortError")],
  ["unsupported", new Error("?")],
])("%s: %o", (action, error) => expect(modelFailureAction(error)).toBe(action));
