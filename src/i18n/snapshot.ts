import { bringTexts } from "./index.ts";
import snapshot from "./locales/en/snapshot.json" with { type: "json" };

await bringTexts("snapshot", snapshot);

export * from "./index.ts";
