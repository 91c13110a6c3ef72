import {
  Cctv,
  Folder,
  HardDrive,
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

const brandOf = (provider: string): string =>
  Object.hasOwn(PRINTER_KINDS, provider) ? PRINTER_KINDS[provider as keyof typeof PRINTER_KINDS].label : "";

/** Everything that is connected, those first that the user has added. */
export function rowsOf(things: Things): ThingRow[] {
  const { cameras, printers, screens, speakers, servers, clients, disks, catalogue } = things;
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
    ...(clients.value ?? []).map((one) => ({
      key: `client ${one.device_id}`,
      icon: one.device_type === "phone" ? Smartphone : Monitor,
      name: one.display_name,
      detail: one.platform === "unknown" ? t(`connections:atHome.client.${one.device_type}`) : one.platform,
      thing: { kind: "client" as const },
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
  pc_node: Monitor,
};

/** How an entry of the catalogue is called here. */
export function entryWords({ resource_kind, adapter_id, display_name, connector_key }: HardwareConnectorDefinition) {
  const kinds = ["camera", "printer3d", "tv", "voice_terminal", "pc_node"] as const;
  const kind = kinds.find((one) => one === resource_kind);
  return {
    icon: ICONS[resource_kind] ?? (adapter_id === "ssh" ? SquareTerminal : Folder),
    name: kind ? t(`connections:home.kind.${kind}`) : display_name || connector_key,
    detail: t(`connections:atHome.offer.${kind ?? "server"}`),
  };
}
