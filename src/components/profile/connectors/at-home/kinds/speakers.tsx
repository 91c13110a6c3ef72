import { Speaker } from "lucide-react";
import { t } from "#src/i18n/connections.ts";
import { listVoiceEndpoints, type VoiceEndpoint } from "#src/services/hardware/voice-terminals.ts";
import { SpeakerDialog } from "../speaker-dialog.tsx";
import type { Opened, ThingKind } from "./kind.ts";

const speakers = { name: "speakers", load: listVoiceEndpoints };

const dialog = (speaker?: VoiceEndpoint): Opened => ({
  key: `speaker ${speaker?.endpoint_id ?? ""}`,
  draw: ({ client, agent, home, onClose }) => (
    <SpeakerDialog {...{ client, agent, speaker, onClose }} onChanged={() => void home.refresh(speakers)} />
  ),
});

export const speakersAtHome: ThingKind = {
  lists: [speakers],
  rows: (home) =>
    (home.of(speakers) ?? []).map((speaker) => ({
      key: `speaker ${speaker.endpoint_id}`,
      icon: Speaker,
      name: speaker.display_name,
      detail: t(
        speaker.software_muted || speaker.physical_muted
          ? "connections:atHome.speaker.isMuted"
          : "connections:atHome.speaker.kind",
      ),
      trouble: speaker.state === "offline" ? t("connections:atHome.trouble.silent") : undefined,
      opens: dialog(speaker),
    })),
  offerFor: ({ setup_kind, connector_key: key }) =>
    setup_kind === "voice_terminal_settings"
      ? {
          key,
          icon: Speaker,
          name: t("connections:home.kind.voice_terminal"),
          detail: t("connections:atHome.offer.voice_terminal"),
          opens: dialog(),
        }
      : undefined,
  askedFor: ({ types }) => (types.includes("voice_terminal") ? dialog() : undefined),
};
