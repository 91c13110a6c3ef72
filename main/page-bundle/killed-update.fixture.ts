import { flushCompileCache } from "node:module";
import { runBackgroundRendererUpdate } from "./background-update.ts";
import { BundleStore } from "./bundle-store.ts";

/** A process that lands one update, to be killed while it does. */
const [folder = "", address = ""] = process.argv.slice(2);
const log = () => {};
// Who is killed keeps nothing for the next one at its end.
flushCompileCache();
await runBackgroundRendererUpdate({
  store: new BundleStore({ folder, shellVersion: "0.1.0", log }),
  source: {
    manifestUrls: [`${address}/desktop/renderer/manifest.json`],
    revocationUrls: [],
    keys: [process.env["KEY"] ?? ""],
    republish: false,
  },
  inUse: () => new Set(),
  log,
});
