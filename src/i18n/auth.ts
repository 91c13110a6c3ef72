import { bringTexts } from "./index.ts";
import auth from "./locales/en/auth.json" with { type: "json" };

await bringTexts("auth", auth);

export * from "./index.ts";
