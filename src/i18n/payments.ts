import { bringTexts } from "./index.ts";
import payments from "./locales/en/payments.json" with { type: "json" };

await bringTexts("payments", payments);

export * from "./index.ts";
