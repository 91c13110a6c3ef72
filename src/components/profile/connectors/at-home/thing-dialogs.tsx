import { TVDisplayModal } from "#src/components/preview/tv/tv-display-modal.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { ProtocolAdapterDescriptor } from "#src/services/hardware/protocol.ts";
import type { VoiceEndpoint } from "#src/services/hardware/voice-terminals.ts";
import type {
  HardwareCamera,
  HardwarePrinter3D,
  LocalServerClient,
  ProtocolConnection,
} from "#src/services/local-server/index.ts";
import { CameraDialog, type CameraPreset } from "./camera-dialog.tsx";
import { ComputerDialog } from "./computer-dialog.tsx";
import { FindDialog } from "./find-dialog.tsx";
import type { HardwareRequest } from "./origin.ts";
import { PrinterDialog } from "./printer-dialog.tsx";
import { ServerDialog } from "./server-dialog.tsx";
import { SmartHomeDialog } from "./smart-home-dialog.tsx";
import { SpeakerDialog } from "./speaker-dialog.tsx";
import { ThingDialog } from "./thing-dialog.tsx";
import { ThisComputerDialog } from "./this-computer-dialog.tsx";
import type { Things } from "./use-things.ts";

/** The dialog on show. */
export type Shown =
  | { kind: "find"; types: readonly ("camera" | "tv")[] }
  | { kind: "screens" }
  | { kind: "camera"; camera?: HardwareCamera; preset?: CameraPreset }
  | { kind: "printer"; printer?: HardwarePrinter3D }
  | { kind: "smart-home" }
  | { kind: "apple-health" }
  | { kind: "this-computer" }
  | { kind: "computer"; id: string; name: string }
  | { kind: "speaker"; speaker?: VoiceEndpoint }
  | { kind: "server"; adapter: ProtocolAdapterDescriptor; server?: ProtocolConnection };

type Props = {
  shown: Shown;
  client: LocalServerClient;
  agent: { id: string; name: string } | undefined;
  request: HardwareRequest | undefined;
  things: Things;
  onShow: (shown: Shown) => void;
  onClose: () => void;
};

export function ThingDialogs({ shown, client, agent, request, things, onShow, onClose }: Props) {
  const { t } = useTranslation("connections");
  const common = { client, agent, origin: request?.origin, onClose };
  if (shown.kind === "camera")
    return (
      <CameraDialog
        {...common}
        camera={shown.camera}
        preset={shown.preset}
        onChanged={() => void things.cameras.refresh()}
      />
    );
  if (shown.kind === "printer") {
    const id = shown.printer?.printer_id;
    const others = (things.printers.value ?? []).filter((one) => one.enabled && one.printer_id !== id).length;
    return (
      <PrinterDialog
        {...common}
        printer={shown.printer}
        others={others}
        onChanged={() => void things.printers.refresh()}
      />
    );
  }
  if (shown.kind === "smart-home")
    return <SmartHomeDialog client={client} onChanged={() => void things.smartHome.refresh()} onClose={onClose} />;
  if (shown.kind === "apple-health")
    return (
      <ThingDialog title="Apple Health" isBusy={false} onClose={onClose}>
        <p className="text-small text-secondary">{t("atHome.appleHealth")}</p>
      </ThingDialog>
    );
  if (shown.kind === "this-computer") return <ThisComputerDialog {...common} />;
  if (shown.kind === "computer") {
    const refresh = () => void Promise.all([things.computers.refresh(), things.clients.refresh()]);
    return <ComputerDialog client={client} computer={shown} onChanged={refresh} onClose={onClose} />;
  }
  if (shown.kind === "speaker")
    return (
      <SpeakerDialog
        {...common}
        speaker={shown.speaker}
        others={things.speakers.value ?? []}
        onChanged={() => void things.speakers.refresh()}
      />
    );
  if (shown.kind === "server")
    return (
      <ServerDialog
        {...common}
        adapter={shown.adapter}
        connection={shown.server}
        others={things.servers.value ?? []}
        onChanged={() => void things.servers.refresh()}
      />
    );
  if (shown.kind === "screens") {
    const refresh = () => void things.screens.refresh();
    const close = () => {
      refresh();
      onClose();
    };
    return (
      <TVDisplayModal open client={client} title={t("atHome.find.screens")} onClose={close} onConnected={refresh} />
    );
  }
  const known = (id: string) => things.cameras.value?.find(({ camera_id }) => camera_id === id);
  return (
    <FindDialog
      client={client}
      types={shown.types}
      networkCIDR={request?.networkCIDR}
      onCamera={({ candidate_id, name, setup }) => {
        const camera = known(candidate_id);
        onShow(camera ? { kind: "camera", camera } : { kind: "camera", preset: { name, ...setup } });
      }}
      onManual={shown.types.includes("camera") ? () => onShow({ kind: "camera" }) : undefined}
      onChanged={() => void things.screens.refresh()}
      onClose={onClose}
    />
  );
}
