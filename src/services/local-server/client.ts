import { createLocalServerCore } from "./core.ts";
import { createAgentsDomain } from "./domains/agents.ts";
import { createChatDomain } from "./domains/chat.ts";
import { createDeviceDomain } from "./domains/device.ts";
import { createModelsDomain } from "./domains/models.ts";
import { furtherMethods } from "./further-methods.ts";

/** The one object through which features reach a device. It is cheap to make, and making it sends nothing. */
export function createLocalServerClient(ipOrBaseUrl: string, deviceSn: string, port?: number, managed = false) {
  const core = createLocalServerCore(ipOrBaseUrl, deviceSn, port, managed);
  const near = {
    ...core,
    // What the first screen asks for.
    ...createDeviceDomain(core),
    ...createAgentsDomain(core),
    ...createModelsDomain(core),
    ...createChatDomain(core),
  };
  return withMethods(furtherMethods(core), near);
}
export type LocalServerClient = ReturnType<typeof createLocalServerClient>;

/** The same client with some methods of its own. */
export const withMethods = <Client extends object, Methods extends object>(client: Client, methods: Methods) =>
  Object.assign(Object.create(client) as Client, methods);
