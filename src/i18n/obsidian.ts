import { bringTexts } from "./index.ts";
import obsidian from "./locales/en/obsidian.json" with { type: "json" };

await bringTexts("obsidian", obsidian);

export * from "./index.ts";
