import { t } from "#src/i18n/index.ts";
import { tellUser } from "./notices.ts";

/** Two have written at the same place of a text without knowing of each other, and it has the words of both now. */
export const tellOfBothTexts = (): void => tellUser("info", t("common:bothTexts"), { id: "both texts" });
