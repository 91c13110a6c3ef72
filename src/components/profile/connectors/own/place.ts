import { t } from "#src/i18n/connections.ts";
import type { CustomConnection } from "#src/services/connectors/custom/records.ts";

/** Where a connection of the user's own leads, in a line. A program has no address that would say anything. */
export const placeOf = ({ transport, url, base_url }: CustomConnection, device: string): string =>
  transport === "stdio" || url?.startsWith("stdio:")
    ? t("connections:own.row.program", { device })
    : (url ?? base_url ?? "");
