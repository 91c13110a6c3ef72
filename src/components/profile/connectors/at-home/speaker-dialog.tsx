import { useState } from "react";
import { QrCode } from "#src/components/ui/qr-code.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { unlessMissing } from "#src/services/hardware/camera-watches.ts";
import { muteSpeaker } from "#src/services/hardware/switches.ts";
import {
  createVoicePairingSession,
  listVoiceEndpoints,
  updateVoiceEndpoint,
  type VoiceEndpoint,
  type VoicePairingSession,
  voiceTerminalPairingPayload,
} from "#src/services/hardware/voice-terminals.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import type { Place } from "./origin.ts";
import { ThingDialog } from "./thing-dialog.tsx";
import { PermissionRow, ThingFields } from "./thing-fields.tsx";
import { stepTrouble, useStep } from "./use-step.ts";

const LOOK_MS = 2000;
const USUALLY_OPEN_MS = 300_000;

/** Tells when a code is over. It goes by the device's clock; where that and this one differ, the usual time counts. */
function endOf({ expires_at: end }: VoicePairingSession): () => boolean {
  const [at, begun] = [Date.now(), performance.now()];
  const told = Date.parse(end) - at;
  const openMs = told > 0 && told < 2 * USUALLY_OPEN_MS ? told : USUALLY_OPEN_MS;
  // The clock may be set back meanwhile, and a computer that sleeps may count no time.
  return () => Math.max(Date.now() - at, performance.now() - begun) >= openMs;
}

type Props = Pick<Place, "agent"> & {
  client: LocalServerClient;
  speaker?: VoiceEndpoint | undefined;
  onChanged: () => void;
  onClose: () => void;
};

/** A speaker joins by a code, and can be named, muted and taken away. */
export function SpeakerDialog({ speaker, ...props }: Props) {
  const [known, setKnown] = useState(speaker);
  return known ? (
    <Speaker {...props} speaker={known} isNew={!speaker} onSpeaker={setKnown} />
  ) : (
    <Pairing {...props} onPaired={setKnown} />
  );
}

/** Shows the code until a speaker has read it, or its time is over. */
function Pairing({
  client,
  agent,
  onChanged,
  onClose,
  onPaired,
}: Omit<Props, "speaker"> & {
  onPaired: (speaker: VoiceEndpoint) => void;
}) {
  const { t } = useTranslation("connections");
  const { busy, failure, run } = useStep<"pair">();
  /** With the speakers that were there before: the next one has read the code. */
  const [session, setSession] = useState<
    VoicePairingSession & { before: ReadonlySet<string>; isOver: () => boolean }
  >();
  const [isOver, setOver] = useState(false);
  const pair = () => {
    if (!agent) return;
    setSession(undefined);
    setOver(false);
    void run("pair", async () => {
      const before = new Set((await listVoiceEndpoints(client)).map(({ endpoint_id }) => endpoint_id));
      const made = await createVoicePairingSession(client, agent.id);
      setSession({ ...made, before, isOver: endOf(made) });
    });
  };
  const isThere = useIsThere();
  const look = async (before: ReadonlySet<string>) => {
    const now = await listVoiceEndpoints(client).catch(() => []);
    const joined = now.find(({ endpoint_id }) => !before.has(endpoint_id));
    if (!joined || !isThere()) return;
    onChanged();
    onPaired(joined);
  };
  useLookAgain(session !== undefined && LOOK_MS, () => {
    if (session && !session.isOver()) return void look(session.before);
    setSession(undefined);
    setOver(true);
  });
  return (
    <ThingDialog
      title={t("atHome.speaker.add")}
      isBusy={busy !== undefined}
      trouble={failure ? t("atHome.speaker.noCode") : isOver ? t("atHome.speaker.over") : undefined}
      submit={
        session && !failure
          ? undefined
          : {
              label: t(isOver || failure ? "atHome.speaker.newCode" : "atHome.speaker.show"),
              isBusy: busy === "pair",
              onSubmit: pair,
            }
      }
      onClose={onClose}
    >
      <p className="text-small text-secondary">{t("atHome.speaker.how", { agent: agent?.name })}</p>
      {session && (
        <QrCode
          text={voiceTerminalPairingPayload(session.pairing_session_id, session.pairing_endpoints)}
          label={t("atHome.speaker.code")}
          size={240}
          className="mx-auto"
        />
      )}
    </ThingDialog>
  );
}

type SpeakerProps = Omit<Props, "speaker"> & {
  speaker: VoiceEndpoint;
  isNew: boolean;
  onSpeaker: (speaker: VoiceEndpoint) => void;
};

function Speaker({ client, speaker, isNew, onSpeaker, onChanged, onClose }: SpeakerProps) {
  const { t } = useTranslation("connections");
  const { busy, failure, run } = useStep<"save" | "mute" | "remove">();
  const [name, setName] = useState(speaker.display_name);
  const [isSaved, setSaved] = useState(false);
  const save = () => {
    if (!name.trim()) return;
    void run("save", async () => {
      onSpeaker(await updateVoiceEndpoint(client, speaker, name.trim()));
      onChanged();
      setSaved(true);
    });
  };
  const remove = () =>
    void run("remove", async () => {
      await client.revokeVoiceEndpoint(speaker.endpoint_id).catch(unlessMissing);
      onChanged();
      onClose();
    });
  return (
    <ThingDialog
      title={speaker.display_name}
      isBusy={busy !== undefined}
      trouble={failure && stepTrouble(failure)}
      done={failure ? undefined : isSaved ? t("atHome.saved") : isNew ? t("atHome.speaker.joined") : undefined}
      submit={{ label: t("atHome.server.save"), isBusy: busy === "save", onSubmit: save }}
      remove={{ name: speaker.display_name, onRemove: remove }}
      onClose={onClose}
    >
      <ThingFields
        fields={[{ name: "name", label: t("atHome.fields.name") }]}
        values={{ name }}
        faults={name.trim() ? [] : ["name"]}
        isLocked={busy !== undefined}
        onChange={(_name, value) => setName(value)}
      />
      <PermissionRow
        title={t("atHome.speaker.microphone")}
        description={speaker.physical_muted ? t("atHome.speaker.mutedThere") : undefined}
        checked={!speaker.software_muted}
        disabled={busy !== undefined}
        loading={busy === "mute"}
        onChange={(isOn) =>
          void run("mute", async () => {
            const now = await muteSpeaker(client, speaker.endpoint_id, !isOn);
            if (now) onSpeaker(now);
            onChanged();
          })
        }
      />
    </ThingDialog>
  );
}
