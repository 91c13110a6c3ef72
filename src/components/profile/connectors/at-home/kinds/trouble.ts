import { t } from "#src/i18n/connections.ts";

/** Why something that the device signs in to can't be used now. */
export const troubleOf = ({ status, enabled }: { status: string; enabled: boolean }): string | undefined =>
  status === "connection_failed"
    ? t("connections:atHome.trouble.silent")
    : enabled
      ? undefined
      : t("connections:atHome.trouble.off");
