import { setClientLogScope } from "#src/services/client-log/index.ts";
import { flushClientLog, writeClientLog } from "#src/services/client-log/stored-log.ts";
import { createLocalServerClient } from "#src/services/local-server/client.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

Object.assign(globalThis, {
  connect(sn: string, address: string): void {
    tokenStorage.setTokens(`e30.${btoa(JSON.stringify({ sub: "u1" }))}.`, "refresh", "", 3600);
    const client = createLocalServerClient(address, sn);
    writeClientLog();
    Object.assign(globalThis, {
      /** Milliseconds for so many requests, with all that is written about them. */
      async ask(count: number, logs: boolean): Promise<number> {
        setClientLogScope(logs ? { ownerId: "u1", deviceSn: sn } : undefined);
        const begun = performance.now();
        for (let at = 0; at < count; at++) await client.rawFetch({ path: "/api/v1/device/info" });
        await flushClientLog();
        return performance.now() - begun;
      },
    });
  },
});
