import { bringTexts } from "./index.ts";
import rental from "./locales/en/rental.json" with { type: "json" };

await bringTexts("rental", rental);

export * from "./index.ts";
