import { t } from "#src/i18n/connections.ts";
import type { ThingRow } from "./kind.ts";

/** How it stands with something that the device signs in to. To be off on purpose is no trouble. */
export const stateOf = ({
  status,
  enabled,
}: {
  status: string;
  enabled: boolean;
}): Pick<ThingRow, "isOff" | "trouble"> => ({
  isOff: !enabled,
  trouble: enabled && status === "connection_failed" ? t("connections:atHome.trouble.silent") : undefined,
});
