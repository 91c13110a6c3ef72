import { bringTexts } from "./index.ts";
import apps from "./locales/en/apps.json" with { type: "json" };

await bringTexts("apps", apps);

export * from "./index.ts";
