import { bringTexts } from "./index.ts";
import imChannel from "./locales/en/imChannel.json" with { type: "json" };

await bringTexts("imChannel", imChannel);

export * from "./index.ts";
