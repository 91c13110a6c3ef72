import { bringTexts } from "./index.ts";
import orvellShare from "./locales/en/orvellShare.json" with { type: "json" };

await bringTexts("orvellShare", orvellShare);

export * from "./index.ts";
