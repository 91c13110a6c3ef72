import { afterEach, expect, test } from "vitest";
import { connectionTo } from "#test/support/connection-result.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { captureChatSendSource } from "./source.ts";

const connect = (deviceSn: string, activeAttemptId = "1") =>
  useConnectionStore.setState({
    phase: "connected",
    targetSn: deviceSn,
    result: connectionTo(deviceSn),
    activeAttemptId,
  });

afterEach(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));

test.each([
  ["another way to the device", () => connect("MVT1"), true],
  ["a device that isn't found yet", () => useConnectionStore.setState({ result: null }), true],
  ["a new connection", () => connect("MVT1", "2"), false],
  ["another device", () => connect("MVT2"), false],
])("%s leaves what was begun as it is: %s", (_, change, isCurrent) => {
  connect("MVT1");
  const sourceIsCurrent = captureChatSendSource(null);
  change();
  expect(sourceIsCurrent()).toBe(isCurrent);
});
