import { createLocalServerCore } from "./core.ts";
import { createChatDomain } from "./domains/chat.ts";

/** The one object through which features reach a device. Building it sends nothing. */
export function createLocalServerClient(ipOrBaseUrl: string, deviceSn: string, port?: number, managed = false) {
  const core = createLocalServerCore(ipOrBaseUrl, deviceSn, port, managed);
  return {
    ...core,
    ...createChatDomain(core),
  };
}
export type LocalServerClient = ReturnType<typeof createLocalServerClient>;
