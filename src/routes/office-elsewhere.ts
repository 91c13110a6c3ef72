import type { AnyRouter } from "@tanstack/react-router";
import { t } from "#src/i18n/profile.ts";
import { desktop } from "#src/utils/desktop.ts";
import { tellUser } from "#src/utils/notices.ts";

const OFFICE = "/workspace/agent-office";

/** In a browser the office's address leads to the chat. Whoever has come for the office hears where it is. */
export function tellOfOffice(router: AnyRouter): void {
  if (desktop()) return;
  const tell = () => tellUser("info", t("profile:desktopOnly.office"));
  const [begun] = performance.getEntriesByType("navigation");
  if (begun?.name.includes(`#${OFFICE}`)) tell();
  router.subscribe("onBeforeNavigate", ({ toLocation }) => toLocation.pathname === OFFICE && tell());
}
