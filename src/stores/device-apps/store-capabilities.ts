import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";

type StoreCapabilities = Awaited<ReturnType<LocalServerClient["getStoreRuntimeCapabilities"]>>;
const running = new OneForAll<StoreCapabilities>();

/** Asked once for all who want to know at the same time, and not kept: an update of the device changes it. */
export const sharedStoreCapabilities = (client: LocalServerClient): Promise<StoreCapabilities> =>
  client.deviceSn
    ? running.run(`${client.deviceSn}\0${client.baseUrl}`, async () => client.getStoreRuntimeCapabilities())
    : client.getStoreRuntimeCapabilities();
