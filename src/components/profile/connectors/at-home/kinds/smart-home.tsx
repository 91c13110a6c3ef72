import { House } from "lucide-react";
import { t } from "#src/i18n/connections.ts";
import { listHomeAssistantDevices } from "#src/services/hardware/smart-home.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { SmartHomeDialog } from "../smart-home-dialog.tsx";
import type { Opened, ThingKind } from "./kind.ts";

const lamps = {
  name: "smart home",
  /** Some devices have never heard of it. */
  load: async (client: LocalServerClient) => {
    const devices = await listHomeAssistantDevices(client).catch((error: unknown) => {
      if (isMissingRouteError(error)) return undefined;
      throw error;
    });
    return { isOffered: devices !== undefined, count: devices?.filter(({ imported }) => imported).length ?? 0 };
  },
};

const dialog: Opened = {
  key: "smart home",
  draw: ({ client, home, onClose }) => (
    <SmartHomeDialog client={client} onChanged={() => void home.refresh(lamps)} onClose={onClose} />
  ),
};

const common = { key: "smart home", icon: House, name: "Home Assistant", opens: dialog };

/** Lamps and all else that Home Assistant knows. */
export const smartHomeAtHome: ThingKind = {
  lists: [lamps],
  rows: (home) => {
    const count = home.of(lamps)?.count ?? 0;
    return count ? [{ ...common, detail: t("connections:atHome.smartHome.count", { count }) }] : [];
  },
  offer: (home) =>
    home.of(lamps)?.isOffered ? { ...common, detail: t("connections:atHome.offer.smartHome") } : undefined,
};
