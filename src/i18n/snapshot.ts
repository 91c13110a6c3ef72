import { i18n } from "./index.ts";
import snapshot from "./locales/en/snapshot.json" with { type: "json" };

i18n.addResourceBundle("en", "snapshot", snapshot);

export * from "./index.ts";
