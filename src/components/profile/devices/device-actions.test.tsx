import { cleanup, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { act } from "react";
import { expect, onTestFinished, test } from "vitest";
import { begunRemovals } from "#src/stores/device-unbind/index.ts";
import { saveMarker } from "#src/stores/device-unbind/markers.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { getManualHint } from "#src/services/devices/index.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { until } from "#test/support/until.ts";
import { DeviceConnecting, DeviceRemoval } from "./device-actions.tsx";

test.each([
  ["the settings were closed doesn't open them again", "/workspace/chat"],
  ["another device's page was opened stays there", "/workspace/chat?settings=device&deviceId=CABIN-1"],
])("a removal that ends after %s", async (_, next) => {
  const { home, device } = await connectedPage();
  const relay = useRelayStore.getState();
  onTestFinished(() => {
    cleanup();
    useRelayStore.setState(relay, true);
  });
  await useRelayStore.getState().refreshDevices();
  const auth = useAuthStore.getState();
  onTestFinished(() => {
    useDraftStore.getState().clearAll();
    useAuthStore.setState(auth, true);
  });
  useAuthStore.setState({ userInfo: { sub: "ada" } as never });
  useDraftStore.getState().setDraft("morvane:u1:main:s1", "Dear Eve");
  device.fail("POST /api/v1/device/unbind", { hold: "owner" });
  const page = `/workspace/chat?settings=device&deviceId=${device.sn}`;
  const router = await renderInRouter(<DeviceRemoval />, page);
  const user = userEvent.setup();
  await user.click(await screen.findByRole("button", { name: "Remove" }));
  const question = within(await screen.findByRole("alertdialog"));
  question.getByText("Not sent yet: 1 text. This stays on your computer.");
  const yes = question.getByRole<HTMLButtonElement>("button", { name: "Remove" });
  await until(() => !yes.disabled);
  await user.click(yes);
  await home.world.holds.held("owner");
  await act(async () => router.history.push(next));
  home.world.holds.release("owner");
  await until(() => begunRemovals().length === 0);
  await act(async () => router.load());
  expect(router.latestLocation.href).toBe(next);
});

test("a removal that never reached the device waits for a word of its owner", async () => {
  const { device } = await connectedPage();
  const relay = useRelayStore.getState();
  onTestFinished(() => {
    cleanup();
    useRelayStore.setState(relay, true);
  });
  await useRelayStore.getState().refreshDevices();
  const binding = useRelayStore.getState().devices.find(({ device_sn }) => device_sn === device.sn)!;
  const begun = { version: 1, operation_id: "begun", binding_id: binding.id, device_sn: device.sn, updated_at: 0 };
  await saveMarker({ ...begun, owner_scope: tokenStorage.getUserSub() ?? "", phase: "BOARD_PENDING" });
  await renderInRouter(<DeviceRemoval />, `/workspace/chat?settings=device&deviceId=${device.sn}`);
  await screen.findByRole("button", { name: "Finish removing" });
  await userEvent.click(screen.getByRole("button", { name: "Keep it" }));
  await screen.findByRole("button", { name: "Remove" });
  expect([begunRemovals(), screen.queryByRole("button", { name: "Keep it" })]).toEqual([[], null]);
});

test("a device can leave although nobody can say whether support has access", async () => {
  const { home, device } = await connectedPage();
  const relay = useRelayStore.getState();
  onTestFinished(() => {
    cleanup();
    useRelayStore.setState(relay, true);
  });
  await useRelayStore.getState().refreshDevices();
  const support = "GET /agent/v1/api/devices/:sn/remote-assistance/session";
  for (const _ of Array(20)) home.clouds.Global.fail(support, { code: "unavailable", reason: "BUSY" });
  await renderInRouter(<DeviceRemoval />, `/workspace/chat?settings=device&deviceId=${device.sn}`);
  const user = userEvent.setup();
  await user.click(await screen.findByRole("button", { name: "Remove" }));
  const yes = within(await screen.findByRole("alertdialog")).getByRole<HTMLButtonElement>("button", { name: "Remove" });
  await until(() => !yes.disabled);
  await user.click(yes);
  await user.click(await until(() => screen.queryByRole("button", { name: "Remove anyway" })));
  await until(() => !useRelayStore.getState().devices.some(({ device_sn }) => device_sn === device.sn));
  expect(begunRemovals()).toEqual([]);
});

test.each([
  ["127.0.0.1", undefined],
  ["10.9.9.9", "Couldn’t connect to your device at 10.9.9.9:9090."],
])("an address that leads nowhere is said to, and isn't tried first again: %s", async (address, said) => {
  const { device } = await connectedPage();
  const [relay, connection] = [useRelayStore.getState(), useConnectionStore.getState()];
  const told: string[] = [];
  const tell = (text: string) => told.push(text);
  const takeBack = showNoticesWith({ info: tell, warning: tell, error: tell });
  onTestFinished(() => {
    takeBack();
    cleanup();
    useRelayStore.setState(relay, true);
    useConnectionStore.setState(connection, true);
  });
  const result = { ...connection.result!, host: "127.0.0.1", port: 9090 };
  useConnectionStore.setState({ result, reconnect: async () => {} });
  await renderInRouter(<DeviceConnecting />, `/workspace/chat?settings=device&deviceId=${device.sn}`);
  await userEvent.click(await screen.findByRole("button", { name: "Enter address" }));
  const field = screen.getByRole("textbox", { name: "Address" });
  await userEvent.clear(field);
  await userEvent.type(field, address);
  await userEvent.click(screen.getByRole("button", { name: "Connect" }));
  await expect.poll(() => [told[0], getManualHint(device.sn)?.host]).toEqual([said, said ? undefined : address]);
});
