import { bringTexts } from "./index.ts";
import error from "./locales/en/error.json" with { type: "json" };

await bringTexts("error", error);

export * from "./index.ts";
