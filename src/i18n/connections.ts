import { i18n } from "./index.ts";
import connections from "./locales/en/connections.json" with { type: "json" };

i18n.addResourceBundle("en", "connections", connections);

export * from "./index.ts";
