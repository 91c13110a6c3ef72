import { Combine, Eye, EyeOff, PawPrint, Pencil, UserRound } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { ContextMenu } from "#src/components/ui/context-menu.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { linkOfFace } from "#src/stores/photos/edit-person.ts";
import { type FaceCluster, type FaceType, listFaces } from "#src/stores/photos/people.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { BackToAlbums } from "../albums/back-to-albums.tsx";
import { PhotoClusterCard } from "./face-card.tsx";
import { sayOfPerson } from "./person-name.ts";
import { useEditPerson } from "./use-edit-person.tsx";
import { useMergePerson } from "./use-merge-person.tsx";

type FacesPageProps = {
  client: LocalServerClient;
  belowTitleBar?: boolean | undefined;
  refreshKey: number;
  /** Only those who were hidden. */
  showsHidden: boolean;
  onShowHidden: () => void;
  onOpen: (cluster: FaceCluster, type: FaceType) => void;
  onBack: () => void;
};

/** Everybody whom the device has found in the pictures. */
export function FacesPage(props: FacesPageProps) {
  const { client, belowTitleBar, refreshKey, showsHidden, onShowHidden, onOpen, onBack } = props;
  const { t } = useTranslation("content");
  return (
    <>
      <DesktopModuleHeader
        titlebar={!belowTitleBar}
        start={
          <>
            <BackToAlbums onBack={onBack} />
            <h2 className="-ms-4 truncate text-small font-semibold">
              {t(showsHidden ? "photoAlbum.people.hidden" : "photoAlbum.people.title")}
            </h2>
          </>
        }
        end={
          !showsHidden && (
            <Button variant="ghost" size="sm" onClick={onShowHidden}>
              <EyeOff />
              {t("photoAlbum.people.showHidden")}
            </Button>
          )
        }
      />
      <div className="flex min-h-0 flex-1 flex-col gap-7 scroll-body py-4">
        {(["human", "pet"] as const).map((type) => (
          <FaceClusterAlbumView
            key={`${type} ${showsHidden}`}
            client={client}
            type={type}
            refreshKey={refreshKey}
            hidden={showsHidden}
            onOpen={onOpen}
          />
        ))}
      </div>
    </>
  );
}

type FaceClusterAlbumViewProps = {
  client: LocalServerClient;
  type: FaceType;
  refreshKey: number;
  hidden: boolean;
  onOpen: (cluster: FaceCluster, type: FaceType) => void;
};

/** The people, or the pets. */
export function FaceClusterAlbumView({ client, type, refreshKey, hidden, onOpen }: FaceClusterAlbumViewProps) {
  const { t } = useTranslation("content");
  const [faces, setFaces] = useState<readonly FaceCluster[] | "failed">();
  const [attempt, setAttempt] = useState(0);
  const refresh = () => setAttempt((before) => before + 1);
  useEffect(() => {
    const { isOver, take, end } = ownLife(() => attempt + refreshKey >= 0);
    listFaces(client, type, hidden).then(
      (found) => take(found, setFaces),
      (error: unknown) => {
        console.warn("[photos] people can't be listed", error);
        if (!isOver()) setFaces((before) => before ?? "failed");
      },
    );
    return end;
  }, [client, type, hidden, attempt, refreshKey]);

  const merging = useMergePerson({ client, type, onMerged: refresh });
  const editing = useEditPerson({
    offerMerge: merging.offer,
    client,
    type,
    linkOf: (cluster) => linkOfFace(client, type, cluster.id),
    onSaved: refresh,
  });
  const toggleHidden = async (cluster: FaceCluster) => {
    try {
      await client.updateFaceCluster(cluster.id, { hidden: !hidden });
      if (!hidden) notify.success(sayOfPerson("hiddenToast", cluster));
      refresh();
    } catch (cause) {
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.operationFailed")), { cause });
    }
  };
  const menuOf = (cluster: FaceCluster) => [
    { key: "edit", label: t("photoAlbum.people.edit"), icon: <Pencil />, onClick: () => editing.edit(cluster) },
    { key: "merge", label: t("photoAlbum.people.merge"), icon: <Combine />, onClick: () => merging.merge(cluster) },
    {
      key: "hide",
      label: t(hidden ? "photoAlbum.people.unhide" : "photoAlbum.people.hide"),
      icon: hidden ? <Eye /> : <EyeOff />,
      onClick: () => void toggleHidden(cluster),
    },
  ];

  return (
    <section>
      <h3 className="mb-3 text-title font-medium">
        {t(type === "pet" ? "photoAlbum.people.pets" : "photoAlbum.people.people")}
      </h3>
      {faces === "failed" ? (
        <DataUnavailableState availability="failed" onAction={refresh} />
      ) : faces?.length === 0 ? (
        <EmptyState
          icon={type === "pet" ? PawPrint : UserRound}
          title={t(hidden ? "photoAlbum.people.noneHidden" : "photoAlbum.people.none")}
          description={hidden ? undefined : t("photoAlbum.people.noneDescription")}
        />
      ) : (
        <div className="grid min-h-36 grid-cols-[repeat(auto-fill,100px)] gap-x-5 gap-y-6">
          {faces?.map((cluster) => (
            <ContextMenu key={cluster.id} items={menuOf(cluster)}>
              <div>
                <PhotoClusterCard client={client} cluster={cluster} type={type} onClick={() => onOpen(cluster, type)} />
              </div>
            </ContextMenu>
          ))}
        </div>
      )}
      {editing.element}
      {merging.element}
    </section>
  );
}
