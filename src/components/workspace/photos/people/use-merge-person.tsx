import { type ReactNode, useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import type { FaceCluster, FaceType } from "#src/stores/photos/people.ts";
import { FacePickerModal } from "./face-picker-modal.tsx";
import { sayOfPerson } from "./person-name.ts";

type MergePersonInput = {
  client: LocalServerClient;
  type: FaceType;
  /** All pictures belong to this one now. */
  onMerged: (into: FaceCluster, from: FaceCluster) => void;
};

/** Puts two together whom the device has taken for different ones. `element` has to be in the page. */
export function useMergePerson({ client, type, onMerged }: MergePersonInput): {
  merge: (cluster: FaceCluster) => void;
  /** Asks whether both are the same person. True when they are one now. */
  offer: (from: FaceCluster, into: FaceCluster, cancelLabel?: string) => Promise<boolean>;
  element: ReactNode;
} {
  const { t } = useTranslation("content");
  const confirm = useConfirm();
  const [from, setFrom] = useState<FaceCluster>();
  const offer = async (other: FaceCluster, into: FaceCluster, cancelLabel?: string) => {
    const isSure = await confirm({
      title: sayOfPerson("mergeQuestion", into),
      description: sayOfPerson("mergeDescription", into),
      confirmLabel: t("photoAlbum.people.mergeAction"),
      ...(cancelLabel && { cancelLabel }),
    });
    if (!isSure) return false;
    await client.mergeFaceClusters(into.id, [other.id]);
    notify.success(sayOfPerson("merged", into));
    setFrom(undefined);
    onMerged(into, other);
    return true;
  };
  const pick = async (into: FaceCluster) => {
    try {
      if (from) await offer(from, into);
    } catch (cause) {
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.operationFailed")), { cause });
    }
  };
  return {
    merge: setFrom,
    offer,
    element: from && (
      <FacePickerModal
        client={client}
        type={type}
        title={t("photoAlbum.people.mergeTitle")}
        except={from.id}
        onPick={(into) => void pick(into)}
        onClose={() => setFrom(undefined)}
      />
    ),
  };
}
