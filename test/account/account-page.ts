import * as account from "#src/services/account/index.ts";
import { listBindings } from "#src/services/devices/index.ts";
import { getSessionEpoch } from "#src/utils/session/epoch.ts";
import { session, tokenStorage } from "#src/utils/session/index.ts";

const expired: string[] = [];
session.onExpired((reason) => expired.push(reason));

const tools = { ...account, listBindings, getSessionEpoch, tokenStorage, expired };

declare global {
  /** What tests call in the pages that run this module. */
  var signedIn: typeof tools;
}
globalThis.signedIn = tools;
