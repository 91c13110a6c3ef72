import { t } from "#src/i18n/error.ts";
import { desktop } from "#src/utils/desktop.ts";
import { takeBackNotice } from "#src/utils/notices.ts";
import { tellWaiting } from "#src/utils/tell-waiting.ts";

/** The user hears of a full disk while nothing is lost yet. */
export function tellOfFullDisk(): void {
  desktop()?.pageStorage?.onDiskFull?.((isFull) => {
    const id = "disk-full";
    if (isFull) tellWaiting("warning", () => t("error:diskFull"), { id });
    else takeBackNotice(id);
  });
}
