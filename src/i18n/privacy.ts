import { bringTexts } from "./index.ts";
import privacy from "./locales/en/privacy.json" with { type: "json" };

await bringTexts("privacy", privacy);

export * from "./index.ts";
