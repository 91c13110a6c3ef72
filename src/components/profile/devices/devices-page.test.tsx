import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { ConfirmProvider } from "#src/components/ui/confirm/confirm.tsx";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { captureDraftScope, getDraft, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { formEntry } from "#src/stores/chat/drafts/own-entry.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { type DeviceHint, useRelayStore } from "#src/stores/relay/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { ConnectDevicePage } from "./connect-device-page.tsx";
import { DevicesPage } from "./devices-page.tsx";

afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  useRelayStore.setState(useRelayStore.getInitialState(), true);
});

const bound = (device_sn: string, device_name: string) => ({ id: device_sn, user_id: "u", device_sn, device_name });
const devices = [bound("HALL-1", "Hallway"), bound("CABIN-1", "Cabin"), bound("SHED-1", "Shed")];
const route = { kind: "lan", baseUrl: "http://127.0.0.1:1", transferBaseUrl: "http://127.0.0.1:1" } as const;
const statuses = () => screen.getAllByRole("status").map(({ textContent }) => textContent);

test("the account's devices say how they are, and of several choices the last one counts", async () => {
  globalThis.desktop = {};
  useConnectionStore.setState({
    phase: "connected",
    targetSn: "HALL-1",
    result: connectionTo("hall-1"),
    routesBySn: { "HALL-1": route, "CABIN-1": route, "SHED-1": null },
  });
  const choices = new Map<string, (isConnected: boolean) => void>();
  let onWayFound: DeviceHint["onWayFound"];
  useRelayStore.setState({
    devices,
    refreshDevices: async () => ({ authoritative: true, bindings: devices }),
    switchToDevice: (deviceSn, hint) => {
      ({ onWayFound } = hint ?? {});
      useRelayStore.setState({ switchingDeviceSn: deviceSn });
      return new Promise((resolve) => void choices.set(deviceSn, resolve));
    },
  });
  const router = await renderInRouter(<DevicesPage />, "/workspace/chat/main?conversationId=c&settings=devices");
  const seen = [statuses()];
  const choose = async (name: string) => {
    await act(async () => void fireEvent.click(screen.getByRole("button", { name: `Use this device: ${name}` })));
    seen.push(statuses());
  };
  await choose("Shed");
  await choose("Cabin");
  await act(async () => choices.get("SHED-1")?.(false));
  seen.push(statuses());
  await act(async () => {
    useRelayStore.setState({ switchingDeviceSn: null });
    choices.get("CABIN-1")?.(false);
  });
  expect([...seen, statuses(), router.latestLocation.href]).toEqual([
    ["In use", "Ready", "Not answering"],
    ["Ready", "Ready", "Connecting"],
    ["Ready", "Connecting", "Not answering"],
    ["Ready", "Connecting", "Not answering"],
    ["In use", expect.stringContaining("isn’t answering"), "Not answering"],
    // As long as no other device takes over, its chat stays open.
    "/workspace/chat/main?conversationId=c&settings=devices",
  ]);
  await act(async () => onWayFound?.());
  expect(router.latestLocation.href).toBe("/workspace/chat?settings=devices");
});

test("what waits for a device that has left the account is found, saved and deleted", async () => {
  const recordings = ["GONE-1", "CABIN-1", "HALL-1"];
  const saved: unknown[] = [];
  const listWaiting = async () => recordings;
  const saveWaiting = async (given: unknown) => saved.push(given) > 0;
  const deleteWaiting = async (sn: string) => recordings.splice(recordings.indexOf(sn), 1).length > 0;
  globalThis.desktop = { recordings: { listWaiting, saveWaiting, deleteWaiting } } as never;
  useAuthStore.setState({ userInfo: { sub: "ada" } as never });
  useConnectionStore.setState({ phase: "connected", targetSn: "HALL-1", result: connectionTo("hall-1") });
  onTestFinished(() => {
    useAuthStore.setState(useAuthStore.getInitialState(), true);
    useDraftStore.getState().clearAll();
  });
  const { setDraft } = useDraftStore.getState();
  const gone = { ...captureDraftScope(), deviceSn: "GONE-1" };
  setDraft("morvane:u1:main:s1", "Dear Eve", gone);
  const [was, now] = [{ prompt: "Old" }, { prompt: "Read the post", model: "max" }];
  setDraft(formEntry("task t1"), JSON.stringify({ was, now }), gone);
  useRelayStore.setState({
    devices,
    devicesResolved: true,
    refreshDevices: async () => ({ authoritative: true, bindings: devices }),
  });
  await renderInRouter(
    <ConfirmProvider>
      <DevicesPage />
    </ConfirmProvider>,
    "/workspace/chat?settings=devices",
  );
  await screen.findByText("1 recording, 2 texts");
  expect(screen.getAllByText("1 recording")).toHaveLength(1);
  fireEvent.click(screen.getByRole("button", { name: "Save: GONE-1" }));
  await expect.poll(() => saved).toMatchObject([{ deviceSn: "GONE-1", text: "Dear Eve\n\nRead the post" }]);
  fireEvent.click(screen.getByRole("button", { name: "Delete: GONE-1" }));
  const yes = await screen.findByRole<HTMLButtonElement>("button", { name: "Delete" });
  await expect.poll(() => yes.disabled).toBe(false);
  fireEvent.click(yes);
  await expect.poll(() => screen.queryByText("1 recording, 2 texts")).toBeNull();
  expect([recordings, getDraft("morvane:u1:main:s1", gone)]).toEqual([["CABIN-1", "HALL-1"], ""]);
});

test("whoever has closed the settings while the other device was sought finds them closed there", async () => {
  globalThis.desktop = {};
  useConnectionStore.setState({ routesBySn: { "CABIN-1": route } });
  const way = Promise.withResolvers<DeviceHint["onWayFound"]>();
  useRelayStore.setState({
    devices,
    refreshDevices: async () => ({ authoritative: true, bindings: devices }),
    switchToDevice: async (_, hint) => {
      way.resolve(hint?.onWayFound);
      return true;
    },
  });
  const router = await renderInRouter(<DevicesPage />, "/workspace/chat/main?conversationId=c&settings=devices");
  fireEvent.click(screen.getByRole("button", { name: "Use this device: Cabin" }));
  await act(async () => router.history.push("/workspace/chat/main?conversationId=c"));
  await act(async () => (await way.promise)?.());
  expect(router.latestLocation.href).toBe("/workspace/chat");
});

test("a chat in a window of its own stays on its device", async () => {
  globalThis.desktop = { window: { role: "detached-chat" } };
  useRelayStore.setState({ devices, refreshDevices: async () => ({ authoritative: true, bindings: devices }) });
  await renderInRouter(<DevicesPage />, "/workspace/chat/main?conversationId=c&settings=devices");
  await screen.findByText("Cabin");
  expect(screen.queryByRole("button", { name: /Use this device/ })).toBeNull();
});

test("who opens the list while the cloud is away is told so, and can try again", async () => {
  useRelayStore.setState({ refreshDevices: async () => ({ authoritative: false, bindings: [] }) });
  await renderInRouter(<DevicesPage />);
  await screen.findByText(/^Couldn’t reach the cloud/);
  screen.getByRole("button", { name: "Try again" });
  act(() => useRelayStore.setState({ devices, devicesResolved: true }));
  screen.getByText("Hallway");
});

test("a browser looks for a few devices at a time, and no longer than somebody looks", async () => {
  const many = Array.from({ length: 7 }, (_, at) => bound(`SHED-${at}`, `Shed ${at}`));
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  useRelayStore.setState({
    devices: many,
    refreshDevices: async () => ({ authoritative: true, bindings: many }),
    probeDeviceReachability: (sn) => {
      asked.push(sn);
      return new Promise((resolve) => answers.push(() => resolve({ outcome: "reachable", checkedAt: Date.now() })));
    },
  });
  await renderInRouter(<DevicesPage />);
  const counts = [asked.length];
  await act(async () => answers[0]?.());
  counts.push(asked.length);
  cleanup();
  await act(async () => answers[1]?.());
  expect([...counts, asked.length, new Set(asked).size]).toEqual([4, 5, 5, 5]);
});

test("whoever adds a device sees it come, apart from those that were there, and can use it", async () => {
  globalThis.desktop = {};
  let bindings = devices.slice(0, 2);
  const used: string[] = [];
  useRelayStore.setState({
    devices: bindings,
    refreshDevices: async () => {
      useRelayStore.setState({ devices: bindings });
      return { authoritative: true, bindings };
    },
    switchToDevice: async (deviceSn) => used.push(deviceSn) > 0,
  });
  await renderInRouter(<ConnectDevicePage />, "/workspace/chat?settings=connect-device");
  expect(screen.queryByRole("button", { name: "Connect" })).toBeNull();
  bindings = devices;
  fireEvent.click(screen.getByRole("button", { name: "Search again" }));
  fireEvent.click(await screen.findByRole("button", { name: "Connect" }));
  expect([screen.queryByText("Hallway"), screen.getByText("Shed").tagName, used]).toEqual([null, "BDI", ["SHED-1"]]);
});
