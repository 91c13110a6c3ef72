import { bringTexts } from "./index.ts";
import community from "./locales/en/community.json" with { type: "json" };

await bringTexts("community", community);

export * from "./index.ts";
