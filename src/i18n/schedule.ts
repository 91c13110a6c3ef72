import { bringTexts } from "./index.ts";
import schedule from "./locales/en/schedule.json" with { type: "json" };

await bringTexts("schedule", schedule);

export * from "./index.ts";
