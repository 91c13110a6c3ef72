import { tellUser } from "#src/utils/notices.ts";

/** Outlives the reload with which a sign-out ends, in this window alone. */
const KEY = "morvane_account_deleted";

export const rememberFarewell = (): void => sessionStorage.setItem(KEY, "1");

/** Whoever has just deleted their account hears what happens now. */
export async function sayFarewell(): Promise<void> {
  if (sessionStorage.getItem(KEY) === null) return;
  const { t } = await import("#src/i18n/profile.ts");
  sessionStorage.removeItem(KEY);
  tellUser("info", t("profile:account.deregister.over"), { duration: Infinity, closeButton: true });
}
