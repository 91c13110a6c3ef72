import { expect, onTestFinished, test, vi } from "vitest";
import { forgetRecentLanEndpoint, rememberRecentLanEndpoint } from "#src/services/devices/index.ts";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { answersAgain } from "./answers-again.ts";

test("a browser hears of a device that comes back, but not of one that was there all the time", async () => {
  const { device } = await deviceForTest();
  rememberRecentLanEndpoint(device.sn, device.host, device.port);
  onTestFinished(() => forgetRecentLanEndpoint(device.sn));
  const asked = vi.spyOn(globalThis, "fetch");
  onTestFinished(() => asked.mockRestore());
  expect(await answersAgain(device.sn, () => asked.mock.calls.length === 0)).toBe(false);

  device.lan = false;
  await device.settled();
  const isBack = answersAgain(device.sn, () => true);
  await expect.poll(() => asked.mock.settledResults.at(-1)?.type).toBe("rejected");
  device.lan = true;
  expect(await isBack).toBe(true);
});
