import { i18n } from "./index.ts";
import onboarding from "./locales/en/onboarding.json" with { type: "json" };

i18n.addResourceBundle("en", "onboarding", onboarding);

export * from "./index.ts";
