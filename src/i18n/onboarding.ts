import { bringTexts } from "./index.ts";
import onboarding from "./locales/en/onboarding.json" with { type: "json" };

await bringTexts("onboarding", onboarding);

export * from "./index.ts";
