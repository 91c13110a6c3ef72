import { Monitor, Smartphone } from "lucide-react";
import { t } from "#src/i18n/connections.ts";
import { type ClientDevice, listKnownClients } from "#src/services/hardware/client-devices.ts";
import { computerDeviceNames, listPowerShellComputers } from "#src/services/hardware/computers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ComputerDialog } from "../computer-dialog.tsx";
import { ThisComputerDialog } from "../this-computer-dialog.tsx";
import type { Opened, ThingKind, ThingRow } from "./kind.ts";

/** Where the owner is signed in. */
const clients = {
  name: "clients",
  load: async (client: LocalServerClient) => (await listKnownClients(client)).devices,
  isRestless: true,
} as const;
/** Those on which agents may work. */
const computers = { name: "computers", load: listPowerShellComputers, isRestless: true } as const;

const SYSTEMS: Readonly<Record<string, string>> = {
  windows: "Windows",
  macos: "macOS",
  darwin: "macOS",
  linux: "Linux",
  android: "Android",
  ios: "iOS",
};
/** As its maker writes it. */
const systemNamed = (platform: string): string => SYSTEMS[platform.toLowerCase()] ?? platform;

const awayOf = (device: ClientDevice | undefined) =>
  device?.status === "offline" ? t("connections:atHome.trouble.away") : undefined;

const thisComputer: Opened = {
  key: "this computer",
  draw: ({ agent, origin, onClose }) => <ThisComputerDialog agent={agent} origin={origin} onClose={onClose} />,
};

const dialog = (id: string, name: string, ownName = name): Opened => ({
  key: `computer ${id}`,
  draw: ({ client, home, onClose }) => (
    <ComputerDialog
      client={client}
      computer={{ id, name, ownName }}
      onChanged={() => void home.refresh(computers, clients)}
      onClose={onClose}
    />
  ),
});

/** This computer, the others, and the phones. */
export const computersAtHome: ThingKind = {
  lists: [clients, computers],
  rows: (home) => {
    const { here } = home;
    const known = home.of(clients) ?? [];
    const isHere = (id: string | undefined) => here !== undefined && id === here.nodeId;
    const working = (home.of(computers)?.computers ?? []).filter(({ node_id }) => !isHere(node_id));
    const named = working.map(({ node_id: id, name }) => ({ id, name }));
    const names = computerDeviceNames(named, t("connections:atHome.client.computer"));
    const first: ThingRow | undefined = here && {
      key: "this computer",
      icon: Monitor,
      name: t("connections:atHome.thisComputer.name"),
      detail: t(here.isConnected ? "connections:atHome.thisComputer.on" : "connections:atHome.thisComputer.off"),
      opens: thisComputer,
    };
    return [
      ...(first ? [first] : []),
      ...working.map(({ node_id: id, name, platform }) => ({
        key: `computer ${id}`,
        icon: Monitor,
        name: names.get(id) ?? id,
        detail: [t("connections:home.kind.pc_node"), systemNamed(platform)].filter(Boolean).join(" · "),
        trouble: awayOf(known.find(({ node_id }) => node_id === id)),
        opens: dialog(id, names.get(id) ?? id, name),
      })),
      ...known
        .filter(({ node_id: id, is_current_client }) => !(here && is_current_client) && !isHere(id))
        .filter(({ node_id: id }) => !working.some(({ node_id }) => node_id === id))
        .map((one) => ({
          key: `client ${one.device_id}`,
          icon: one.device_type === "phone" ? Smartphone : Monitor,
          name: one.display_name,
          detail:
            one.platform === "unknown" ? t(`connections:atHome.client.${one.device_type}`) : systemNamed(one.platform),
          trouble: awayOf(one),
          opens: one.device_type === "computer" && one.node_id ? dialog(one.node_id, one.display_name) : undefined,
        })),
    ];
  },
  askedFor: ({ types }, { here }) => (types.includes("pc_node") && here ? thisComputer : undefined),
};
