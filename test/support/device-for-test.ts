import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import type { CloudForDevices, DeviceOptions, SimulatedDevice } from "#sim/device-and-cloud.ts";
import { startDevice } from "#sim/device/start.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { newWorld } from "#sim/world.ts";

/** A device for one test, with a serial number of its own: all devices of this computer hear the same discovery. */
export async function deviceForTest(options: Partial<DeviceOptions> = {}): Promise<TestClient> {
  const client = await TestClient.start({ sn: `T${randomUUID().slice(0, 8).toUpperCase()}`, ...options });
  onTestFinished(() => client.close());
  return client;
}

/** Another device takes the address of one that has just left it. It lets anybody in. */
export async function strangerAt(host: string, world = newWorld()): Promise<SimulatedDevice> {
  const sn = `S${randomUUID().slice(0, 8).toUpperCase()}`;
  const cloud: CloudForDevices = {
    checkBearer: () => ({ verdict: "owner", subject: "u1" }),
    issueBindToken: () => "",
  };
  const device = await startDevice({ world, cloud, sn, name: "Stranger", host });
  onTestFinished(() => device.close());
  return device;
}
