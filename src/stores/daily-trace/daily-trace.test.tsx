import { expect, test } from "vitest";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { dailyTraceOnboardingKey, isDailyTraceDue, readResults, useDailyTraceOnboardingStore } from "./index.ts";

async function asked(isNew = true) {
  useDailyTraceOnboardingStore.setState({ results: {}, remote: {} });
  const { device } = await connectedPage((one) => Object.assign(one.guide, { isNew }));
  const client = getCurrentLocalServerClient()!;
  const { record } = useDailyTraceOnboardingStore.getState();
  return { device, client, record, isDue: () => isDailyTraceDue(client, "ann") };
}

test("a device asks once, and on another computer its answer counts", async () => {
  const { device, client, record, isDue } = await asked();
  expect(await isDue()).toBe(true);
  await record(client, "ann", device.sn, "skipped");
  expect([device.guide.trace, await isDue(), Object.values(readResults() ?? {})]).toEqual([
    "skipped",
    false,
    ["skipped"],
  ]);
  localStorage.clear();
  useDailyTraceOnboardingStore.setState({ results: {}, remote: {} });
  expect(await isDue()).toBe(false);
});

test("an answer that an earlier version has kept counts, and doesn't tell the device's number any more", () => {
  storage.setObject(STORAGE_KEYS.dailyTraceOnboarding, { "ann MVT1": "skipped" });
  const kept = { [dailyTraceOnboardingKey("ann", "mvt1")]: "skipped" };
  expect([readResults(), storage.getObject(STORAGE_KEYS.dailyTraceOnboarding)]).toEqual([kept, kept]);
  expect(JSON.stringify(kept)).not.toContain("MVT1");
});

test("an answer that the device has never heard reaches it later", async () => {
  const { device, record, isDue } = await asked();
  await record(null, "ann", device.sn, "enabled");
  expect(device.guide.trace).toBeUndefined();
  expect(await isDue()).toBe(false);
  expect(device.guide.trace).toBe("enabled");
});

test.each([
  [{ status: 500 }, false],
  [{ status: 404 }, true],
] as const)("a device that answers %j is asked about: %s", async (fault, isAskedAbout) => {
  const { device, isDue } = await asked();
  for (let times = 0; times < 5; times++) device.fail("GET /api/v1/onboarding/daily-trace", fault);
  expect(await isDue()).toBe(isAskedAbout);
});
