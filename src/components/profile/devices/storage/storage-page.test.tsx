import { cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useDeviceTelemetryStore } from "#src/stores/relay/telemetry.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { DeviceStoragePage } from "./storage-page.tsx";

afterEach(() => {
  cleanup();
  useDeviceTelemetryStore.getState().reset();
});

test("a device that can't say how full it is can be asked again", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { device } = await connectedPage();
  useDeviceTelemetryStore.getState().syncBoundDevices([device.sn]);
  device.services = "starting";
  await renderInRouter(<DeviceStoragePage />, `/workspace/chat?settings=device-storage&deviceId=${device.sn}`);
  const again = await screen.findByRole("button", { name: "Try again" });
  device.services = "up";
  fireEvent.click(again);
  expect(await screen.findByText(/GB \/ /)).toBeDefined();
});
