import { t } from "#src/i18n/profile.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { takeBackNotice, tellUser } from "#src/utils/notices.ts";

const NOTICE = "account-deleted";

export function sayFarewell(): void {
  tellUser("info", () => t("profile:account.deregister.over"), { id: NOTICE, duration: Infinity, closeButton: true });
  // Whoever signs in next would take it for their own account.
  const end = useAuthStore.subscribe(({ isLoggedIn }) => {
    if (!isLoggedIn) return;
    end();
    takeBackNotice(NOTICE);
  });
}
