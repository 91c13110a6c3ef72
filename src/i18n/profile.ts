import { bringTexts } from "./index.ts";
import profile from "./locales/en/profile.json" with { type: "json" };

await bringTexts("profile", profile);

export * from "./index.ts";
