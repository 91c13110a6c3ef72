import type { ConfirmOptions } from "#src/components/ui/confirm/confirm.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { t } from "#src/i18n/connections.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { isLoopback } from "#src/utils/connection/endpoint.ts";

/** Asks before anything is sent to an address without encryption. */
export function plainHttpQuestion(address: string): ConfirmOptions {
  const device = deviceNameOf(useConnectionStore.getState().targetSn);
  // The device reaches itself there, and nobody in the network hears it.
  const isOnDevice = isLoopback(URL.parse(address)?.hostname ?? "");
  return {
    appearance: "standard",
    status: "warning",
    title: t("connections:own.plainHttp.title"),
    description: isOnDevice
      ? t("connections:own.plainHttp.onDevice", { address, device })
      : t("connections:own.plainHttp.text", { address }),
    confirmLabel: t("connections:own.plainHttp.yes"),
    cancelLabel: t("connections:own.plainHttp.no"),
  };
}
