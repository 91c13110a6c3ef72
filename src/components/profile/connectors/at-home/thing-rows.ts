import {
  Cctv,
  Folder,
  HardDrive,
  Heart,
  House,
  type LucideIcon,
  Monitor,
  Printer,
  Smartphone,
  Speaker,
  SquareTerminal,
  Tv,
} from "lucide-react";
import { t } from "#src/i18n/connections.ts";
import type { HardwareConnectorDefinition } from "#src/services/hardware/catalogue.ts";
import type { ClientDevice } from "#src/services/hardware/client-devices.ts";
import { computerDeviceNames } from "#src/services/hardware/computers.ts";
import type { VoiceEndpoint } from "#src/services/hardware/voice-terminals.ts";
import type { HardwareCamera, HardwarePrinter3D, ProtocolConnection } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { PRINTER_KINDS } from "./printer-dialog.tsx";
import type { PluggedDisk, Things } from "./use-things.ts";

/** What is behind a row. */
export type Thing =
  | { kind: "camera"; camera: HardwareCamera }
  | { kind: "printer"; printer: HardwarePrinter3D }
  | { kind: "speaker"; speaker: VoiceEndpoint }
  | { kind: "server"; server: ProtocolConnection }
  | { kind: "screen"; id: string; isConnected: boolean }
  | { kind: "disk"; disk: PluggedDisk }
  | { kind: "smart-home" }
  | { kind: "computer"; id: string; name: string }
  | { kind: "this-computer" }
  | { kind: "client" };

export type ThingRow = {
  key: string;
  icon: LucideIcon;
  name: string;
  detail: string;
  /** Why it can't be used now. */
  trouble?: string | undefined;
  thing: Thing;
};

const troubleOf = ({ status, enabled }: { status: string; enabled: boolean }) =>
  status === "connection_failed"
    ? t("connections:atHome.trouble.silent")
    : enabled
      ? undefined
      : t("connections:atHome.trouble.off");

const awayOf = (device: ClientDevice | undefined) =>
  device?.status === "offline" ? t("connections:atHome.trouble.away") : undefined;

const brandOf = (provider: string): string =>
  Object.hasOwn(PRINTER_KINDS, provider) ? PRINTER_KINDS[provider as keyof typeof PRINTER_KINDS].label : "";

/** How the computer in front of the user stands with the device; undefined in a browser, which gives agents nothing. */
export type Here = { nodeId: string; isConnected: boolean } | undefined;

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

/** Everything that is connected, those first that the user has added. */
export function rowsOf(things: Things, here: Here): ThingRow[] {
  const { cameras, printers, screens, speakers, servers, clients, disks, catalogue, computers, smartHome } = things;
  const isHere = (id: string | undefined) => here !== undefined && id === here.nodeId;
  const working = (computers.value?.computers ?? []).filter(({ node_id }) => !isHere(node_id));
  const named = working.map(({ node_id: id, name }) => ({ id, name }));
  const names = computerDeviceNames(named, t("connections:atHome.client.computer"));
  const nameOf = (id: string) => catalogue.value?.adapters.find(({ adapter_id }) => adapter_id === id)?.display_name;
  return [
    ...(cameras.value ?? []).map((camera) => ({
      key: `camera ${camera.camera_id}`,
      icon: Cctv,
      name: camera.name,
      detail: t("connections:home.kind.camera"),
      trouble: troubleOf(camera),
      thing: { kind: "camera" as const, camera },
    })),
    ...(printers.value ?? []).map((printer) => ({
      key: `printer ${printer.printer_id}`,
      icon: Printer,
      name: printer.name,
      detail: [t("connections:home.kind.printer3d"), brandOf(printer.provider)].filter(Boolean).join(" · "),
      trouble: troubleOf(printer),
      thing: { kind: "printer" as const, printer },
    })),
    ...(screens.value ?? []).map(({ target_id: id, display_name: name, connection_state: state }) => ({
      key: `screen ${id}`,
      icon: Tv,
      name,
      detail: t("connections:home.kind.tv"),
      thing: { kind: "screen" as const, id, isConnected: state === "connected" },
    })),
    ...(speakers.value ?? []).map((speaker) => ({
      key: `speaker ${speaker.endpoint_id}`,
      icon: Speaker,
      name: speaker.display_name,
      detail: t(speaker.software_muted ? "connections:atHome.speaker.isMuted" : "connections:atHome.speaker.kind"),
      trouble: speaker.state === "offline" ? t("connections:atHome.trouble.silent") : undefined,
      thing: { kind: "speaker" as const, speaker },
    })),
    ...(servers.value ?? []).map((server) => ({
      key: `server ${server.connection_id}`,
      icon: server.adapter_id === "ssh" ? SquareTerminal : Folder,
      name: server.display_name,
      detail: nameOf(server.adapter_id) ?? server.adapter_id,
      trouble: server.status === "offline" ? t("connections:atHome.trouble.silent") : undefined,
      thing: { kind: "server" as const, server },
    })),
    ...(smartHome.value?.count
      ? [
          {
            key: "smart home",
            icon: House,
            name: "Home Assistant",
            detail: t("connections:atHome.smartHome.count", { count: smartHome.value.count }),
            thing: { kind: "smart-home" as const },
          },
        ]
      : []),
    ...(here
      ? [
          {
            key: "this computer",
            icon: Monitor,
            name: t("connections:atHome.thisComputer.name"),
            detail: t(here.isConnected ? "connections:atHome.thisComputer.on" : "connections:atHome.thisComputer.off"),
            thing: { kind: "this-computer" as const },
          },
        ]
      : []),
    ...working.map(({ node_id: id, platform }) => ({
      key: `computer ${id}`,
      icon: Monitor,
      name: names.get(id) ?? id,
      detail: [t("connections:home.kind.pc_node"), systemNamed(platform)].filter(Boolean).join(" · "),
      trouble: awayOf(clients.value?.find(({ node_id }) => node_id === id)),
      thing: { kind: "computer" as const, id, name: names.get(id) ?? id },
    })),
    ...(clients.value ?? [])
      .filter(({ node_id: id, is_current_client }) => !(here && is_current_client) && !isHere(id))
      .filter(({ node_id: id }) => !working.some(({ node_id }) => node_id === id))
      .map((one) => ({
        key: `client ${one.device_id}`,
        icon: one.device_type === "phone" ? Smartphone : Monitor,
        name: one.display_name,
        detail:
          one.platform === "unknown" ? t(`connections:atHome.client.${one.device_type}`) : systemNamed(one.platform),
        trouble: awayOf(one),
        thing:
          one.device_type === "computer" && one.node_id
            ? { kind: "computer" as const, id: one.node_id, name: one.display_name }
            : { kind: "client" as const },
      })),
    ...(disks.value ?? []).map((disk) => ({
      key: `disk ${disk.path}`,
      icon: HardDrive,
      name: disk.name,
      detail: disk.totalSize
        ? t("connections:atHome.disk.used", { used: formatBytes(disk.usedSize), total: formatBytes(disk.totalSize) })
        : t("connections:atHome.disk.kind"),
      thing: { kind: "disk" as const, disk },
    })),
  ];
}

const ICONS: Readonly<Record<string, LucideIcon>> = {
  camera: Cctv,
  printer3d: Printer,
  tv: Tv,
  voice_terminal: Speaker,
};

/** Something that can be added, and what is opened for it. */
export type OfferedThing = {
  key: string;
  icon: LucideIcon;
  name: string;
  detail: string;
  setup: { setup: string; id: string };
};

const KINDS = ["camera", "printer3d", "tv", "voice_terminal"] as const;

function offerOf(entry: HardwareConnectorDefinition): OfferedThing | undefined {
  const { resource_kind, adapter_id: id, display_name, connector_key: key, setup_kind: setup } = entry;
  // This computer is set up on a page of its own.
  if (resource_kind === "pc_node") return undefined;
  const kind = KINDS.find((one) => one === resource_kind);
  return {
    key,
    icon: ICONS[resource_kind] ?? (id === "ssh" ? SquareTerminal : Folder),
    name: kind ? t(`connections:home.kind.${kind}`) : display_name || key,
    detail: t(`connections:atHome.offer.${kind ?? "server"}`),
    setup: { setup, id },
  };
}

/** What the device can still be given. */
export function offersOf(
  entries: readonly HardwareConnectorDefinition[] | undefined,
  hasSmartHome: boolean,
): OfferedThing[] {
  const smartHome = {
    key: "smart home",
    icon: House,
    name: "Home Assistant",
    detail: t("connections:atHome.offer.smartHome"),
    setup: { setup: "smart_home", id: "" },
  };
  const appleHealth = {
    key: "apple_health",
    icon: Heart,
    name: "Apple Health",
    detail: t("connections:atHome.offer.appleHealth"),
    setup: { setup: "apple_health", id: "" },
  };
  const fromCatalogue = (entries ?? []).flatMap((entry) => offerOf(entry) ?? []);
  return [...fromCatalogue, ...(hasSmartHome ? [smartHome] : []), ...(fromCatalogue.length ? [appleHealth] : [])];
}
