import { bringTexts } from "./index.ts";
import deviceSettings from "./locales/en/deviceSettings.json" with { type: "json" };

await bringTexts("deviceSettings", deviceSettings);

export * from "./index.ts";
