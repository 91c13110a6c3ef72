import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import type { CloudForDevices, DeviceOptions, SimulatedDevice } from "#sim/device-and-cloud.ts";
import { startDevice } from "#sim/device/start.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { newWorld, type World } from "#sim/world.ts";

/** A device for one test, with a serial number of its own: all devices of this computer hear the same discovery. */
export async function deviceForTest(options: Partial<DeviceOptions> = {}): Promise<TestClient> {
  const client = await TestClient.start({ sn: `T${randomUUID().slice(0, 8).toUpperCase()}`, ...options });
  onTestFinished(() => client.close());
  return client;
}

/**
 * A device that takes an address which another one has left; with the `identity` of that one, it has come to a new address
 * itself. It lets anybody in.
 */
export async function deviceAt(
  host: string,
  {
    world = newWorld(),
    sn = `S${randomUUID().slice(0, 8).toUpperCase()}`,
    identity,
  }: { world?: World; sn?: string; identity?: string } = {},
): Promise<SimulatedDevice> {
  const cloud: CloudForDevices = {
    checkBearer: () => ({ verdict: "owner", subject: "u1" }),
    issueBindToken: () => "",
  };
  const device = await startDevice({ world, cloud, sn, name: "Another", host, ...(identity && { identity }) });
  onTestFinished(() => device.close());
  return device;
}
