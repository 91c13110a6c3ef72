import { onTestFinished } from "vitest";
import { createLocalServerClient } from "#src/services/local-server/client.ts";
import { clearLocalServerTokens, keepToken } from "#src/services/local-server/auth/device-tokens.ts";
import type { DeviceOptions } from "#sim/device-and-cloud.ts";
import { deviceForTest } from "./device-for-test.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** A device with an empty folder for its files, and a client that holds a token of it. */
export async function clientForTest(options: Partial<DeviceOptions> = {}) {
  const files = temporaryFolder();
  const home = await deviceForTest({ files, ...options });
  const { device, token, world } = home;
  const client = createLocalServerClient(device.host, device.sn, device.port);
  keepToken(device.sn, token, Date.now() / 1000 + 3600);
  onTestFinished(() => clearLocalServerTokens());
  return {
    files,
    device,
    world,
    client,
    /** A socket as another window of the same application has it. */
    open: (...given: Parameters<typeof home.open>) => home.open(...given),
    /** A socket as another computer of the same account has it. */
    openElsewhere: async (kind: "chat" | "events", query: Record<string, string>) =>
      home.open(kind, { ...query, token: await home.exchange("elsewhere") }),
    /** The next request to this address gets this as the data of its answer. */
    answer: (request: string, data: unknown) => device.fail(request, { status: 200, json: { code: 200, data } }),
    /** What reached the device, without the exchange of the token. */
    asked: () =>
      world.journal.entries
        .filter(({ path }) => !path.endsWith("/auth/exchange"))
        .map(({ method, path, query }) => `${method} ${path}${query ? `?${query}` : ""}`),
  };
}
