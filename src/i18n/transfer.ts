import { i18n } from "./index.ts";
import transfer from "./locales/en/transfer.json" with { type: "json" };

i18n.addResourceBundle("en", "transfer", transfer);

export * from "./index.ts";
