import { expectIdentity, loginWithAuthProxy } from "#src/services/account/index.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";

const tools = { expectIdentity, loginWithAuthProxy, createLocalServerClient };

declare global {
  /** What tests call in the pages that run this module. */
  var devices: typeof tools;
}
globalThis.devices = tools;
