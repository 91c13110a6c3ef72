import { useEffect } from "react";
import { useTranslation } from "#src/i18n/connections.ts";
import { reportHomeAssistantCallback } from "#src/services/hardware/home-assistant-login.ts";

/** What the page of a Home Assistant leads to in a plain browser. The window that opened it goes on from here. */
export function HomeAssistantCallback() {
  const { t } = useTranslation("connections");
  useEffect(reportHomeAssistantCallback, []);
  return (
    <p role="status" className="grid h-full place-items-center text-small text-secondary">
      {t("atHome.smartHome.callback")}
    </p>
  );
}
