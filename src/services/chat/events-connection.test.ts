import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Listeners } from "#shared/listeners.ts";
import { session } from "#src/utils/session/index.ts";
import { EventsClient } from "./events-client.ts";
import { buildEventsUrl, EventsConnection } from "./events-connection.ts";
import { SocketClient } from "./socket-client.ts";

test.each([
  [
    "/ws/chat?v=1&token=old&agent_id=a&session_id=s&client=web",
    "/ws/events?v=1&token=new&client=web&contract_version=4",
  ],
  ["/device/ws/chat", "/device/ws/events?v=1&contract_version=4&token=new"],
  ["/device/ws/events", "/device/ws/events?v=1&contract_version=4&token=new"],
  ["/other", "/ws/events?v=1&contract_version=4&token=new"],
])("the account's socket for %s", (chat, events) => {
  expect(buildEventsUrl(`ws://device:9${chat}`, "new")).toBe(`ws://device:9${events}`);
});

test("without a token none is sent", () => {
  expect(buildEventsUrl("ws://device/ws/chat?token=old")).not.toContain("token");
});

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => vi.useRealTimers());

test("it comes back ever more slowly, and at once again after it was open", async () => {
  const [exhausted, statuses] = [new Listeners(), new Listeners<[status: "connected"]>()];
  const tries: number[] = [];
  const client = {
    connect: () => Promise.resolve(void tries.push(Date.now() / 1000)),
    disconnect: () => {},
    onReconnectExhausted: (listener: () => void) => exhausted.add(listener),
    onStatusChange: (listener: (status: "connected") => void) => statuses.add(listener),
  };
  const connection = new EventsConnection(client as never, {
    address: () => Promise.resolve(""),
    mayConnect: () => true,
  });
  connection.connect();
  for (let at = 0; at < 6; at++) {
    exhausted.tell();
    exhausted.tell();
    await vi.advanceTimersByTimeAsync(60_000 - (Date.now() % 60_000));
  }
  statuses.tell("connected");
  exhausted.tell();
  await vi.advanceTimersByTimeAsync(5000);
  expect(tries).toEqual([0, 5, 70, 140, 220, 300, 360, 365]);
  exhausted.tell();
  connection.disconnect();
  await vi.advanceTimersByTimeAsync(100_000);
  expect(tries).toHaveLength(8);
});

test("a session that has ended is left to the user", async () => {
  const reasons: string[] = [];
  const end = session.onExpired((reason) => reasons.push(reason));
  const address = vi.fn(() => Promise.reject(new Error("SESSION_EXPIRED")));
  const connection = new EventsConnection(new EventsClient(new SocketClient()), { address, mayConnect: () => true });
  connection.connect();
  await vi.advanceTimersByTimeAsync(600_000);
  end();
  expect([address.mock.calls.length, reasons]).toEqual([1, ["events connect failed: SESSION_EXPIRED"]]);
});
