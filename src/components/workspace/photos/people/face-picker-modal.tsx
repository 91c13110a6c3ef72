import { UserRound, UserRoundPlus } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { type FaceCluster, type FaceType, listFaces } from "#src/stores/photos/people.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { PhotoClusterCard } from "./face-card.tsx";

type FacePickerModalProps = {
  client: LocalServerClient;
  type: FaceType;
  title: string;
  /** Not one of the choices. */
  except: number;
  onPick: (cluster: FaceCluster) => void;
  /** Pictures may also go to somebody whom the device doesn't know yet. */
  onNew?: (() => void) | undefined;
  onClose: () => void;
};

/** Chooses one of the people or pets that the device knows. */
export function FacePickerModal({ client, type, title, except, onPick, onNew, onClose }: FacePickerModalProps) {
  const { t } = useTranslation("content");
  const [faces, setFaces] = useState<readonly FaceCluster[] | "failed">();
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    const { take, end } = ownLife(() => attempt >= 0);
    listFaces(client, type, false).then(
      (found) =>
        take(
          found.filter(({ id }) => id !== except),
          setFaces,
        ),
      () => take("failed" as const, setFaces),
    );
    return end;
  }, [client, type, except, attempt]);
  return (
    <Modal open title={title} width="max-w-150" onClose={onClose}>
      {onNew && (
        <Button variant="outline" className="mb-4 w-full" onClick={onNew}>
          <UserRoundPlus />
          {t("photoAlbum.people.split")}
        </Button>
      )}
      {faces === "failed" ? (
        <DataUnavailableState availability="failed" onAction={() => setAttempt(attempt + 1)} />
      ) : faces?.length === 0 ? (
        <EmptyState icon={UserRound} title={t("photoAlbum.people.none")} />
      ) : (
        <div className="grid max-h-[50vh] min-h-36 grid-cols-[repeat(auto-fill,100px)] justify-between gap-x-4 gap-y-5 overflow-y-auto">
          {faces?.map((cluster) => (
            <PhotoClusterCard
              key={cluster.id}
              client={client}
              cluster={cluster}
              type={type}
              onClick={() => onPick(cluster)}
            />
          ))}
        </div>
      )}
    </Modal>
  );
}
