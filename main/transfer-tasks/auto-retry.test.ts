import { expect, test } from "vitest";
import type { TaskCenterTask } from "#shared/transfer/task-center.ts";
import {
  classifyTransferRetryError,
  type RetryFacts,
  type RetryOutcome,
  TransferAutoRetryController,
} from "./auto-retry.ts";

/** One transfer and its controller, with a clock that a test moves. */
function retrying() {
  let now = 1_000_000;
  let timers: { at: number; call: () => void }[] = [];
  let outcome: RetryOutcome = "started";
  const dispatched: string[] = [];
  const givenUp: string[] = [];
  let facts: RetryFacts = { isEligible: true, hasFailed: false, isInterrupted: false, completedFiles: 0 };
  let task = {
    id: "a",
    type: "upload",
    status: "running",
    updatedAt: 1,
    transferredBytes: 0,
    children: [],
  } as unknown as TaskCenterTask;
  const retries = new TransferAutoRetryController({
    now: () => now,
    setTimer: (call, ms) => {
      const timer = { at: now + ms, call };
      timers.push(timer);
      return timer;
    },
    clearTimer: (timer) => void (timers = timers.filter((one) => one !== timer)),
    onChange: () => {},
    onGivenUp: (id) => givenUp.push(id),
    dispatch: async (_, op) => {
      dispatched.push(op);
      return outcome;
    },
    lookup: () => ({ task, facts }),
  });
  const report = (status: TaskCenterTask["status"], more: Partial<TaskCenterTask & RetryFacts> = {}) => {
    const { isInterrupted = status === "paused", completedFiles = facts.completedFiles, ...fields } = more;
    task = { ...task, ...fields, status, updatedAt: task.updatedAt + 1 };
    facts = { ...facts, hasFailed: status === "failed", isInterrupted, completedFiles };
    retries.observe(task, facts);
  };
  const wait = async (ms: number) => {
    now += ms;
    const due = timers.filter(({ at }) => at <= now);
    timers = timers.filter(({ at }) => at > now);
    for (const { call } of due) call();
    await new Promise((resolve) => setImmediate(resolve));
  };
  return {
    retries,
    report,
    wait,
    dispatched,
    givenUp,
    answer: (next: RetryOutcome) => void (outcome = next),
    fail: () => report("failed", { errorCode: "NETWORK_ERROR" }),
    shown: () => retries.present(task, facts),
    isTold: () => !retries.suppressesFailureNotice(task, facts),
  };
}

test("a transfer whose device is away counts down, goes on when it is back, and is no failure meanwhile", async () => {
  const { retries, report, wait, dispatched, fail, answer, shown, isTold } = retrying();
  report("running");
  fail();
  expect(shown()).toMatchObject({ status: "queued", autoRetry: { state: "backoff", attempt: 1, maxAttempts: 15 } });
  expect(isTold()).toBe(false);
  answer("not_ready");
  await wait(2000);
  expect(shown().autoRetry).toMatchObject({ state: "backoff", attempt: 2 });
  answer("no_connection");
  await wait(4000);
  expect([shown().autoRetry, isTold()]).toEqual([{ state: "waiting_connection", attempt: 2, maxAttempts: 15 }, false]);
  // However soon the device is back, nothing else would wake it.
  await wait(100);
  answer("started");
  retries.onConnectionEvent();
  await wait(200);
  retries.onConnectionEvent();
  expect(dispatched).toEqual(["retry", "retry", "retry"]);
  report("running");
  expect(shown().status).toBe("running");
});

test("without progress it gives up after 15 attempts, and a device that comes back begins anew", async () => {
  const { retries, report, wait, dispatched, givenUp, fail, shown, isTold } = retrying();
  report("running");
  for (let attempt = 0; attempt < 15; attempt++) {
    fail();
    await wait(60_000);
    report("running", { transferredBytes: 100 });
  }
  fail();
  expect([dispatched.length, givenUp, shown().status, isTold()]).toEqual([15, ["a"], "failed", true]);
  retries.onConnectionEvent();
  await wait(0);
  expect(dispatched).toHaveLength(16);

  // Each further file is worth all attempts.
  for (let file = 1; file < 40; file++) {
    report("running");
    report("failed", { errorCode: "NETWORK_ERROR", completedFiles: file });
    await wait(60_000);
  }
  expect(givenUp).toHaveLength(1);
});

test("what was interrupted goes on; what the user has paused, or what waiting can't mend, doesn't", async () => {
  const { retries, report, wait, dispatched, shown } = retrying();
  report("running");
  report("paused");
  await wait(2000);
  expect(dispatched).toEqual(["resume"]);
  report("running");
  retries.stop("a");
  report("paused", { isInterrupted: false });
  await wait(60_000);
  retries.onConnectionEvent();
  expect([dispatched.length, shown().status]).toEqual([1, "paused"]);
  report("running");
  report("failed", { errorCode: "DEVICE_SPACE_NOT_ENOUGH" });
  await wait(60_000);
  expect([dispatched.length, shown().status]).toEqual([1, "failed"]);
});

test("the user's own attempt waits for a device that isn't ready, and tells what can't be waited for", async () => {
  const { retries, report, shown } = retrying();
  report("running");
  report("paused", { isInterrupted: false });
  expect(retries.manualSettled("a", retries.manualBegin("a", "resume"), "not_ready")).toBe(true);
  report("paused", { isInterrupted: false });
  expect(shown()).toMatchObject({ status: "queued", autoRetry: { attempt: 1 } });
  expect(retries.manualSettled("a", retries.manualBegin("a", "resume"), "permanent")).toBe(false);
  expect(shown().status).toBe("paused");
});

test.each([
  ["task route context is required", "no_connection"],
  ["No verified device route", "not_ready"],
  ["TASK_ROUTE_UNAVAILABLE: the device isn't bound", "not_ready"],
  ["connect ECONNREFUSED 192.168.1.20:8080", "not_ready"],
  ["read ECONNRESET", "not_ready"],
  ["TASK_ROUTE_MISMATCH: lease belongs to a different device", "permanent"],
  ["TARGET_BUSY: wait", "permanent"],
  ["something else", "permanent"],
])("%j is %s", (message, expected) => expect(classifyTransferRetryError(new Error(message))).toBe(expected));
