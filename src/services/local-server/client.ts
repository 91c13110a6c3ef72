import { createLocalServerCore } from "./core.ts";
import { createAgentsDomain } from "./domains/agents.ts";
import { createChatDomain } from "./domains/chat.ts";
import { createDeviceDomain } from "./domains/device.ts";
import { createModelsDomain } from "./domains/models.ts";
import { createFurtherMethods } from "./further-methods.ts";

/** The one object through which features reach a device. It is cheap to make, and making it sends nothing. */
export function createLocalServerClient(ipOrBaseUrl: string, deviceSn: string, port?: number, managed = false) {
  const core = createLocalServerCore(ipOrBaseUrl, deviceSn, port, managed);
  return {
    ...createFurtherMethods(core),
    ...core,
    // What the first screen asks for.
    ...createDeviceDomain(core),
    ...createAgentsDomain(core),
    ...createModelsDomain(core),
    ...createChatDomain(core),
  };
}
export type LocalServerClient = ReturnType<typeof createLocalServerClient>;
