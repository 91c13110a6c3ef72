import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { CameraDialog } from "./camera-dialog.tsx";

test("a new camera whose login is right is switched on by another try, without typing it again", async () => {
  const { client, device } = await clientForTest();
  onTestFinished(cleanup);
  const sign = vi.fn(client.testHardwareCameraDraft);
  client.testHardwareCameraDraft = sign;
  const preset = { id: "garden", name: "Garden", host: "192.168.1.42", port: 554 };
  render(
    <KitProvider>
      <CameraDialog
        {...{ client, preset }}
        agent={undefined}
        origin={undefined}
        onChanged={() => {}}
        onClose={() => {}}
      />
    </KitProvider>,
  );
  device.fail("PUT /api/v1/hardware-connectors/cameras/garden/enabled", { status: 500 });
  const send = () => fireEvent.submit(document.getElementById("thing-at-home")!);
  fireEvent.change(await screen.findByLabelText(/^Password/), { target: { value: "garden-2026" } });
  send();
  await screen.findByRole("alert");
  const isOn = () => device.things.cameras.get("garden")?.enabled;
  expect(isOn()).toBe(false);
  send();
  await expect.poll(isOn).toBe(true);
  // Empty words would take the place of those that the device has.
  expect(sign.mock.calls.map(([{ password }]) => password)).toEqual(["garden-2026", undefined]);
});
