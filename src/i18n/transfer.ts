import { bringTexts } from "./index.ts";
import transfer from "./locales/en/transfer.json" with { type: "json" };

await bringTexts("transfer", transfer);

export * from "./index.ts";
