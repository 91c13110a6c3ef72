import { bringTexts } from "./index.ts";
import credits from "./locales/en/credits.json" with { type: "json" };

await bringTexts("credits", credits);

export * from "./index.ts";
