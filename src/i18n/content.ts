import { i18n } from "./index.ts";
import content from "./locales/en/content.json" with { type: "json" };

i18n.addResourceBundle("en", "content", content);

export * from "./index.ts";
