import { i18n } from "./index.ts";
import schedule from "./locales/en/schedule.json" with { type: "json" };

i18n.addResourceBundle("en", "schedule", schedule);

export * from "./index.ts";
