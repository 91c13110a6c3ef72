import { t } from "#src/i18n/error.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";

/** The user hears of a full disk while nothing is lost yet. */
export function tellOfFullDisk(): void {
  desktop()?.pageStorage?.onDiskFull?.(() => {
    const text = t("error:diskFull");
    tellUser("warning", text, { id: text, duration: Infinity, closeButton: true });
  });
}
