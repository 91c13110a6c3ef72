import { i18n } from "#src/i18n/index.ts";

/**
 * A text that is kept may have been written before the interface changed its language. English is always at hand, unlike
 * the other languages.
 */
export const english = i18n.getFixedT("en", "chat");
