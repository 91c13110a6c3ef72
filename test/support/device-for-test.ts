import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import type { DeviceOptions } from "#sim/device-and-cloud.ts";
import { TestClient } from "#sim/device/test-client.ts";

/** A device for one test, with a serial number of its own: all devices of this computer hear the same discovery. */
export async function deviceForTest(options: Partial<DeviceOptions> = {}): Promise<TestClient> {
  const client = await TestClient.start({ sn: `T${randomUUID().slice(0, 8).toUpperCase()}`, ...options });
  onTestFinished(() => client.close());
  return client;
}
