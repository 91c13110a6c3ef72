import { AudioLines } from "lucide-react";
import { useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import type { IdentityLink } from "#src/stores/photos/use-identity-link.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { VoicePickerModal } from "./voice-picker-modal.tsx";

type VoiceFaceIdentityCardProps = {
  client: LocalServerClient;
  clusterId: number;
  name: string;
  identity: IdentityLink;
  /** With the name that both have now; without one, they are apart. */
  onChanged: (name?: string) => void;
  onOpenVoicePerson?: ((id: number) => void) | undefined;
};

/** Whether somebody is also known by voice, in one line below their name. */
export function VoiceFaceIdentityCard(props: VoiceFaceIdentityCardProps) {
  const { client, clusterId, name, identity, onChanged, onOpenVoicePerson } = props;
  const { t } = useTranslation("content");
  const confirm = useConfirm();
  const [isPicking, setPicking] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const { phase, supported, link, reload, setLink, stands } = identity;

  /** What the device has now counts; the user looks at it before trying again. */
  const recover = (cause: unknown) => {
    if (!stands()) return;
    const isStale = httpStatusOf(cause) === 409;
    const text = isStale ? t("photoAlbum.identityLink.changed") : t("photoAlbum.errors.operationFailed");
    notify.error(isStale ? text : photoAlbumErrorText(cause, text), { cause });
    void reload();
  };
  const change = async (work: () => Promise<void>): Promise<boolean> => {
    setBusy(true);
    try {
      await work();
      return true;
    } catch (cause) {
      recover(cause);
      return false;
    } finally {
      setBusy(false);
    }
  };
  const save = (voiceId: number, wanted: string) =>
    change(async () => {
      const answer = await client.putVoiceFaceLink({
        voice_person_id: voiceId,
        face_cluster_id: clusterId,
        canonical_name: wanted,
        ...(link && {
          expected_voice_person_id: link.voice_person.id,
          expected_face_cluster_id: link.face_person.id,
          expected_revision: link.revision,
        }),
      });
      if (!stands()) return;
      setLink(answer.link);
      onChanged(wanted);
      notify.success(t("photoAlbum.identityLink.linked"));
    });
  const unlink = async () => {
    if (!link || isBusy) return;
    const isSure = await confirm({
      title: t("photoAlbum.identityLink.unlinkConfirm", { name: link.voice_person.name }),
      description: t("photoAlbum.identityLink.unlinkNote"),
      confirmLabel: t("photoAlbum.identityLink.unlink"),
      tone: "destructive",
    });
    if (!isSure || !stands()) return;
    await change(async () => {
      const { voice_person, face_person, revision: expected_revision } = link;
      const pair = { voice_person_id: voice_person.id, face_cluster_id: face_person.id };
      await client.unlinkVoiceFaceLink({ ...pair, expected_revision });
      if (!stands()) return;
      setLink(null);
      onChanged();
      notify.success(t("photoAlbum.identityLink.unlinked"));
    });
  };

  if (!supported || phase === "loading") return <p className="h-6" />;
  const action = (label: string, act: () => void) => (
    <PlainButton
      disabled={isBusy}
      className="cursor-pointer truncate font-medium text-accent hover:underline disabled:opacity-50"
      onClick={act}
    >
      {label}
    </PlainButton>
  );
  return (
    <div className="mt-1 flex h-5 items-center gap-2 text-footnote text-tertiary">
      <AudioLines aria-hidden className="size-3.5 shrink-0 text-rest" />
      {phase === "error" ? (
        <>
          <span className="truncate">{t("photoAlbum.identityLink.failed")}</span>
          {action(t("photoAlbum.identityLink.again"), () => void reload())}
        </>
      ) : link ? (
        <>
          <span className="truncate">
            {t("photoAlbum.identityLink.known", counted(link.voice_person.meeting_count))}
          </span>
          {onOpenVoicePerson &&
            action(t("photoAlbum.identityLink.show"), () => onOpenVoicePerson(link.voice_person.id))}
          {action(t("photoAlbum.identityLink.unlink"), () => void unlink())}
        </>
      ) : (
        action(t("photoAlbum.identityLink.link"), () => setPicking(true))
      )}
      {isPicking && <VoicePickerModal client={client} name={name} onPick={save} onClose={() => setPicking(false)} />}
    </div>
  );
}
