import { i18n } from "./index.ts";
import meeting from "./locales/en/meeting.json" with { type: "json" };

i18n.addResourceBundle("en", "meeting", meeting);

export * from "./index.ts";
