import { useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import type { IdentityLink } from "#src/stores/photos/use-identity-link.ts";

type VoiceLinkInput = {
  client: LocalServerClient;
  clusterId: number;
  identity: IdentityLink;
  /** With the name that both have now; without one, they are apart. */
  onChanged: (name?: string) => void;
};

/** Gives somebody a voice, and takes it away again. */
export function useVoiceLink({ client, clusterId, identity, onChanged }: VoiceLinkInput) {
  const { t } = useTranslation("content");
  const confirm = useConfirm();
  const [isBusy, setBusy] = useState(false);
  const { link, reload, setLink, stands } = identity;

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
  return { isBusy, save, unlink };
}
