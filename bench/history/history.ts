import { createLocalServerClient } from "#src/services/local-server/client.ts";
import { keepToken } from "#src/services/local-server/auth/device-tokens.ts";
import { activateDeviceSession } from "#src/services/local-server/index.ts";
import "#src/stores/chat/all-flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";

Object.assign(globalThis, {
  connect(sn: string, address: string, token: string): void {
    const client = createLocalServerClient(address, sn);
    keepToken(sn, token, Date.now() / 1000 + 3600);
    activateDeviceSession(client, "u1");
    useConnectionStore.setState({ phase: "connected", result: connectionTo(sn, client), targetSn: sn });
  },
  /** Milliseconds until the newest messages are there. Nothing of the conversation was, as after a start. */
  async openHistory(id: string): Promise<number> {
    useChatStore.setState({ messagesByConv: {}, historyDeltaCursorByConv: {} });
    const begun = performance.now();
    if (!(await useChatStore.getState().loadChatSessionHistory("main", id))) throw new Error("The history didn't come");
    return performance.now() - begun;
  },
});
