import { t } from "#src/i18n/profile.ts";
import { tellUser } from "#src/utils/notices.ts";

export const sayFarewell = (): unknown =>
  tellUser("info", () => t("profile:account.deregister.over"), { duration: Infinity, closeButton: true });
