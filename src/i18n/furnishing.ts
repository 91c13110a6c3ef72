import { bringTexts } from "./index.ts";
import furnishing from "./locales/en/furnishing.json" with { type: "json" };

await bringTexts("furnishing", furnishing);

export * from "./index.ts";
