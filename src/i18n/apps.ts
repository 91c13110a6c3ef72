import { i18n } from "./index.ts";
import apps from "./locales/en/apps.json" with { type: "json" };

i18n.addResourceBundle("en", "apps", apps);

export * from "./index.ts";
