import { t } from "#src/i18n/error.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";

/** The user hears of a full disk while nothing is lost yet. */
export function tellOfFullDisk(): void {
  desktop()?.pageStorage?.onDiskFull?.(() => {
    tellUser("warning", () => t("error:diskFull"), { id: "disk-full", duration: Infinity, closeButton: true });
  });
}
