import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { until } from "#test/support/until.ts";
import { automaticAttempts } from "./automatic-attempts.ts";
import { awaitServices, startHealthPoll, stopHealthPoll } from "./health-poll.ts";
import { useConnectionStore } from "./store.ts";

afterEach(() => {
  stopHealthPoll();
  automaticAttempts.beginAnew();
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
});

test.each([
  { name: "a device that is silent for a moment stays connected", answers: ["unreachable", "ready"], after: [] },
  {
    name: "a device that has gone is let go of within seconds",
    answers: ["unreachable", "unreachable", "unreachable"],
    after: [2200],
  },
])("once a socket broke off in a browser, $name", async ({ answers, after }) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, "warn").mockReturnValue();
  const from = Date.now();
  const reconnects: number[] = [];
  const reconnect = async () => {
    reconnects.push(Date.now() - from);
    stopHealthPoll();
  };
  useConnectionStore.setState({ phase: "connected", reconnect });
  const client: Partial<LocalServerClient> = {
    probeGatewayReadiness: async () => answers.shift() as "ready",
  };
  startHealthPoll(client as LocalServerClient);
  void awaitServices();
  void awaitServices();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([answers, reconnects]).toEqual([[], after]);
});

test("a device that has gone is let go of where the page can't load the code that would find out why", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  vi.doMock("../device-ota/upgrade-watch.ts", () => Promise.reject(new TypeError("Failed to fetch")));
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(() => vi.doUnmock("../device-ota/upgrade-watch.ts"));
  vi.spyOn(console, "warn").mockReturnValue();
  const reconnect = vi.fn(async () => stopHealthPoll());
  useConnectionStore.setState({ phase: "connected", reconnect });
  const client: Partial<LocalServerClient> = { probeGatewayReadiness: async () => "unreachable" };
  startHealthPoll(client as LocalServerClient);
  vi.advanceTimersByTime(3 * 15_000);
  await until(() => reconnect.mock.calls.length);
});
