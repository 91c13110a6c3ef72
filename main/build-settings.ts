import manifest from "../package.json" with { type: "json" };

/** What a build of the application fixes. */
export const buildSettings = {
  name: manifest.productName,
  version: manifest.version,
  /** True in an installed application; a development build runs from the repository. */
  packaged: false,
  /** The edition that was compiled in; without one the environment names it. */
  edition: undefined as string | undefined,
  /** Where newer versions of the application lie. */
  updateFeed: "http://127.0.0.1:9/updates",
  /** Where newer pages lie, and the public keys (PEM) of those who may sign them. */
  pageUpdates: { servers: ["http://127.0.0.1:9"], keys: [] as string[] },
  /** Where reports of failures go. */
  crashEndpoint: undefined as string | undefined,
  supportAddress: "support@morvane.example",
  /** Encrypted bundles may go to addresses below this domain only. */
  objectStore: "objects.morvane.example",
};
