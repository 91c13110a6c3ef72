import { bringTexts } from "./index.ts";
import content from "./locales/en/content.json" with { type: "json" };

await bringTexts("content", content);

export * from "./index.ts";
