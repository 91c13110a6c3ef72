import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import type { SimulatedCloud } from "./cloud/start.ts";
import { deviceMemory } from "./device/memory.ts";
import type { Scenario } from "./device/scenario/steps.ts";
import { startDevice } from "./device/start.ts";
import type { CloudForDevices, SimulatedDevice } from "./device-and-cloud.ts";
import type { KeptFolder } from "./kept-folder.ts";
import type { World } from "./world.ts";

type Options = {
  world: World;
  folder: KeptFolder;
  pace: 0 | 1;
  /** Loopback addresses that no other device has. */
  addresses: readonly string[];
  /** Keeps the names of homes apart that run side by side. */
  number: number;
  cloud: () => CloudForDevices;
  clouds: readonly SimulatedCloud[];
  onStart: (device: SimulatedDevice) => void;
  /** They have never talked with their owner. */
  isNew: boolean;
};

const scenario: Scenario = {
  name: "a device in the cloud",
  agents: [{ id: "main", name: "Tolv", isMain: true }],
  looksUp: true,
  turns: [],
};

/** Devices that somebody rents. Each starts when it is delivered, and is then reached by a public name. */
export class RentedDevices {
  /** The address that stands for each name. */
  readonly names: Record<string, string>;
  readonly #options: Options;
  readonly #running = new Map<string, { name: string; device: Promise<SimulatedDevice> }>();

  constructor(options: Options) {
    this.#options = options;
    this.names = Object.fromEntries(options.addresses.map((address, at) => [this.#nameAt(at), address]));
  }

  #nameAt = (at: number): string => `host-${this.#options.number}-${at + 1}.sim-cloud.example`;

  start = (sn: string): string => {
    const known = this.#running.get(sn);
    if (known) return known.name;
    const at = this.#running.size;
    const host = this.#options.addresses[at];
    // So many can't run here at once. This one has a name, and nobody answers there.
    if (!host) return this.#nameAt(at);
    const device = this.#startAt(sn, host, at);
    device.catch((error: unknown) => console.error(`[home] the rented device ${sn} doesn't start:`, error));
    this.#running.set(sn, { name: this.#nameAt(at), device });
    return this.#nameAt(at);
  };

  async #startAt(sn: string, host: string, at: number): Promise<SimulatedDevice> {
    const { world, folder, pace, cloud, clouds, onStart, isNew } = this.#options;
    const kept = await folder.record(`rented-${sn}`, deviceMemory);
    const files = await folder.files?.(sn);
    const device = await startDevice({
      world,
      cloud: cloud(),
      sn,
      name: "Tolv Cloud",
      host,
      isFar: true,
      publicName: this.#nameAt(at),
      scenario,
      pace,
      onChange: kept.save,
      isNew,
      ...(kept.value && { memory: kept.value }),
      ...(files !== undefined && { files }),
    });
    await device.settled();
    const { name, identityKey } = device;
    const reported = { sn, name, model: "Tolv Cloud", port: DEVICE_API_PORT, identityKey };
    for (const each of clouds) each.reportDevice(reported);
    onStart(device);
    return device;
  }

  close = async (): Promise<void> => {
    await Promise.allSettled([...this.#running.values()].map(async ({ device }) => (await device).close()));
  };
}
