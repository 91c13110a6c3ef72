import { t } from "#src/i18n/connections.ts";

/** What the second line says of something that the device signs in to. To be off on purpose is no trouble. */
export const stateOf = (what: string, { status, enabled }: { status: string; enabled: boolean }) => ({
  detail: enabled ? what : `${what} · ${t("connections:atHome.trouble.off")}`,
  trouble: enabled && status === "connection_failed" ? t("connections:atHome.trouble.silent") : undefined,
});
