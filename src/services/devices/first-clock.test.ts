import { expect, test, vi } from "vitest";
import { autoCorrectDeviceTimezone } from "./first-clock.ts";

const broken = () => Promise.reject(new Error("gone"));

test.each([
  ["", "UTC", undefined, false, 0],
  ["Asia/Tokyo", "Asia/Tokyo", undefined, false, 0],
  ["Asia/Tokyo", "UTC", undefined, true, 1],
  ["Asia/Tokyo", undefined, undefined, false, 0],
  ["Asia/Tokyo", "UTC", broken, false, 1],
])("a new device in %j of %j", async (here, there, fails, corrected, writes) => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  const setDeviceTimezone = vi.fn(fails ?? (async () => {}));
  const getDeviceTimeSettings = there === undefined ? broken : async () => ({ timezone: there });
  const client = { getDeviceTimeSettings, setDeviceTimezone } as never;
  expect([await autoCorrectDeviceTimezone(client, here), setDeviceTimezone.mock.calls.length]).toEqual([
    { corrected },
    writes,
  ]);
  warned.mockRestore();
});
