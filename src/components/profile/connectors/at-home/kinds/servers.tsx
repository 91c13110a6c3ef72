import { Folder, type LucideIcon, SquareTerminal } from "lucide-react";
import { t } from "#src/i18n/connections.ts";
import type { ProtocolAdapterDescriptor } from "#src/services/hardware/protocol.ts";
import type { LocalServerClient, ProtocolConnection } from "#src/services/local-server/index.ts";
import { ServerDialog } from "../server-dialog.tsx";
import { catalogue } from "./catalogue.ts";
import type { Home, Opened, ThingKind } from "./kind.ts";

const servers = {
  name: "servers",
  load: (client: LocalServerClient) => client.listProtocolConnections(),
};

const iconOf = (adapterId: string): LucideIcon => (adapterId === "ssh" ? SquareTerminal : Folder);
const adapterOf = (home: Home, id: string) => home.of(catalogue)?.adapters.find(({ adapter_id }) => adapter_id === id);

const dialog = (adapter: ProtocolAdapterDescriptor, connection?: ProtocolConnection): Opened => ({
  key: `server ${adapter.adapter_id} ${connection?.connection_id ?? ""}`,
  draw: ({ client, agent, origin, home, onClose }) => (
    <ServerDialog
      {...{ client, agent, origin, adapter, connection, onClose }}
      onChanged={() => void home.refresh(servers)}
    />
  ),
});

/** Servers and folders of the network, by whatever way the device signs in to them. */
export const serversAtHome: ThingKind = {
  lists: [catalogue, servers],
  rows: (home) =>
    (home.of(servers) ?? []).map((server) => {
      const adapter = adapterOf(home, server.adapter_id);
      return {
        key: `server ${server.connection_id}`,
        icon: iconOf(server.adapter_id),
        name: server.display_name,
        detail: adapter?.display_name ?? server.adapter_id,
        trouble: server.status === "offline" ? t("connections:atHome.trouble.silent") : undefined,
        opens: adapter && dialog(adapter, server),
      };
    }),
  offerFor: ({ adapter_id: id, connector_key: key, display_name }, home) => {
    const adapter = adapterOf(home, id);
    if (!adapter) return undefined;
    const name = display_name || key;
    return { key, icon: iconOf(id), name, detail: t("connections:atHome.offer.server"), opens: dialog(adapter) };
  },
  askedFor: ({ adapters }, home) => {
    const adapter = home.of(catalogue)?.adapters.find(({ adapter_id }) => adapters.includes(adapter_id));
    return adapter && dialog(adapter);
  },
};
