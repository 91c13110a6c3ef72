import { bringTexts } from "./index.ts";
import connections from "./locales/en/connections.json" with { type: "json" };

await bringTexts("connections", connections);

export * from "./index.ts";
