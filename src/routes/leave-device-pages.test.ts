import { expect, onTestFinished, test } from "vitest";
import { deviceLeft, useConnectionStore } from "#src/stores/connection/index.ts";
import { leaveDevicePages } from "./leave-device-pages.ts";

test.for([
  { at: "a chat", pathname: "/workspace/chat", search: {}, targetSn: "MVT1", visited: ["/"] },
  { at: "a chat without a device", pathname: "/workspace/chat", search: {}, targetSn: null, visited: ["/"] },
  {
    at: "the device’s settings",
    pathname: "/workspace/chat",
    search: { settings: "device" },
    targetSn: "MVT1",
    visited: ["/"],
  },
  {
    at: "settings without a device",
    pathname: "/workspace/chat",
    search: { settings: "account" },
    targetSn: null,
    visited: [],
  },
  { at: "the set-up of a device", pathname: "/onboarding/setup", search: {}, targetSn: null, visited: [] },
])(
  "an account without its device leaves $at only for what it can still do",
  ({ pathname, search, targetSn, visited }) => {
    const went: string[] = [];
    const router = {
      state: { location: { pathname, search } },
      navigate: async ({ to }: { to: string }) => went.push(to),
    };
    onTestFinished(leaveDevicePages(router as never));
    onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
    useConnectionStore.setState({ targetSn });
    deviceLeft.tell();
    expect(went).toEqual(visited);
  },
);
