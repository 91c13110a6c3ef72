import { loginWithAuthProxy } from "#src/services/account/index.ts";
import {
  getCurrentLocalServerClient,
  handleConnectionNetworkChange,
  useConnectionStore,
} from "#src/stores/connection/index.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { startBoundDevices, useRelayStore } from "#src/stores/relay/index.ts";

startBoundDevices();

const tools = {
  /** Answers how many milliseconds after the account was there the device could be worked with. */
  async signIn(identifier: string, password: string): Promise<number> {
    const signedIn = new Promise<number>((resolve) => {
      const end = subscribeSessionEpochBoundary(() => {
        end();
        resolve(performance.now());
      });
    });
    const isDone = loginWithAuthProxy(identifier, password);
    const begun = await signedIn;
    await tools.connected();
    const took = performance.now() - begun;
    await isDone;
    return took;
  },
  /** Waits for a device. */
  connected: () =>
    new Promise<string>((resolve) => {
      const look = () => {
        const { phase, result } = useConnectionStore.getState();
        if (phase !== "connected" || !result) return;
        end();
        resolve(`${result.deviceSn} ${result.mode}`);
      };
      const end = useConnectionStore.subscribe(look);
      look();
    }),
  connection: useConnectionStore.getState,
  relay: useRelayStore.getState,
  client: getCurrentLocalServerClient,
  lookAtNetwork: handleConnectionNetworkChange,
};

declare global {
  /** What tests call in the pages that run this module. */
  var device: typeof tools;
}
globalThis.device = tools;
