import { i18n } from "./index.ts";
import fileError from "./locales/en/fileError.json" with { type: "json" };
import content from "./locales/en/content.json" with { type: "json" };

i18n.addResourceBundle("en", "content", content);
// What can go wrong with files is told with the other errors, but the first screen does without.
i18n.addResourceBundle("en", "error", fileError, true);

export * from "./index.ts";
