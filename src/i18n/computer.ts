import { bringTexts } from "./index.ts";
import computer from "./locales/en/computer.json" with { type: "json" };

await bringTexts("computer", computer);

export * from "./index.ts";
