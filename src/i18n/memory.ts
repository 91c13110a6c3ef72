import { bringTexts } from "./index.ts";
import memory from "./locales/en/memory.json" with { type: "json" };

await bringTexts("memory", memory);

export * from "./index.ts";
