import { expect, onTestFinished, test } from "vitest";
import { deviceLeft, useConnectionStore } from "#src/stores/connection/index.ts";
import { leaveDevicePages } from "./leave-device-pages.ts";

const chat = "/workspace/chat/main";

test.for([
  { at: "a chat", pathname: chat, search: {}, targetSn: "MVT1", visited: ["/"] },
  { at: "a chat without a device", pathname: chat, search: {}, targetSn: null, visited: ["/"] },
  {
    at: "the device’s own settings",
    pathname: chat,
    search: { settings: "device-storage", deviceId: "MVT1", conversationId: "c1" },
    targetSn: "MVT1",
    visited: ["/workspace/chat", { settings: "devices" }],
  },
  {
    at: "the account’s settings",
    pathname: chat,
    search: { settings: "account", conversationId: "c1" },
    targetSn: "MVT1",
    visited: ["/workspace/chat", { settings: "account" }],
  },
  { at: "settings without a device", pathname: chat, search: { settings: "account" }, targetSn: null, visited: [] },
  { at: "the set-up of a device", pathname: "/onboarding/setup", search: {}, targetSn: null, visited: [] },
])("a device that leaves the account takes its pages along: $at", ({ pathname, search, targetSn, visited }) => {
  const went: unknown[] = [];
  const navigate = async (next: { to: string; search?: () => object }) =>
    went.push(next.to, ...(next.search ? [next.search()] : []));
  onTestFinished(leaveDevicePages({ state: { location: { pathname, search } }, navigate } as never));
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  useConnectionStore.setState({ targetSn });
  deviceLeft.tell();
  expect(went).toEqual(visited);
});
