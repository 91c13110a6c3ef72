import { readFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { root } from "#tools/build.ts";
import type { Row } from "../row.ts";
import { openWorkspace } from "../signed-in.ts";

export default {
  name: "Script without which the workspace can't be used, packed",
  unit: "KB",
  goal: { value: 326 },
  rounds: 1,
  isWarm: true,
  async prepare(scope) {
    const page = await openWorkspace(scope);
    const network = await page.context().newCDPSession(page);
    await network.send("Network.enable");
    await network.send("Network.setCacheDisabled", { cacheDisabled: true });
    // What the page loads ahead for later then comes too late to be counted.
    const far = { offline: false, latency: 300, downloadThroughput: -1, uploadThroughput: -1 };
    await network.send("Network.emulateNetworkConditions", far);
    return {
      async ours() {
        await page.reload({ waitUntil: "commit" });
        const loaded = await page.waitForFunction(
          () =>
            document.querySelector("[data-chat-composer]") &&
            performance.getEntriesByType("resource").map(({ name }) => new URL(name).pathname),
        );
        const scripts = ((await loaded.jsonValue()) ?? []).filter((path) => path.endsWith(".js"));
        const sizes = scripts.map((path) => gzipSync(readFileSync(join(root, "out/pages", path))).length);
        return sizes.reduce((sum, size) => sum + size, 0) / 1000;
      },
    };
  },
} satisfies Row;
