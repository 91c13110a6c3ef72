import { expect, onTestFinished, test, vi } from "vitest";
import { desktop } from "#src/utils/desktop.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { startAppGatewaySync } from "./gateway-sync.ts";

test("a host that refuses the way to the apps is asked again, as long as the device is the one", async () => {
  await connectedPage();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => void vi.restoreAllMocks());
  const asked = vi.spyOn(desktop()!.appGateway!, "setTarget").mockRejectedValueOnce(new Error("busy"));
  onTestFinished(startAppGatewaySync());
  await expect.poll(() => asked.mock.calls.length).toBe(2);
  expect(asked.mock.calls[1]).toEqual(asked.mock.calls[0]);
});
