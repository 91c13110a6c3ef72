import type { Confirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/connections.ts";
import { isLoopback } from "#src/utils/connection/endpoint.ts";

/** Asks before anything goes through the network without encryption. What stays within one device passes nobody there. */
export const agreesToPlainHttp = async (confirm: Confirm, address: string): Promise<boolean> =>
  isLoopback(URL.parse(address)?.hostname ?? "") ||
  confirm({
    appearance: "standard",
    status: "warning",
    title: t("connections:own.plainHttp.title"),
    description: t("connections:own.plainHttp.text", { address }),
    confirmLabel: t("connections:own.plainHttp.yes"),
    cancelLabel: t("connections:own.plainHttp.no"),
  });
