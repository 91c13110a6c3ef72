import {
  BookImage,
  Combine,
  Download,
  Ellipsis,
  Eye,
  EyeOff,
  Images,
  MicOff,
  UserRoundPen,
  UserRoundPlus,
} from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { onFocus } from "#src/services/page/on-return.ts";
import { photoAlbumErrorText } from "#src/stores/photos/album-records.ts";
import { type FaceCluster, type FaceType, findFace, photoCountOf } from "#src/stores/photos/people.ts";
import { useFacePhotos } from "#src/stores/photos/use-face-photos.ts";
import { useIdentityLink } from "#src/stores/photos/use-identity-link.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { hasThinDays } from "#src/utils/photos/day-runs.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { AddToAlbumModal } from "../albums/add-to-album-modal.tsx";
import { type DetailPageProps, PhotoDetail } from "../detail/photo-detail.tsx";
import { downloadMediaItems } from "../media-downloads.ts";
import { AlbumNameDialog } from "../albums/album-name-dialog.tsx";
import { LONGEST_NAME } from "./edit-person-dialog.tsx";
import { Face } from "./face-card.tsx";
import { FacePickerModal } from "./face-picker-modal.tsx";
import { personName, relationshipText, sayOfPerson } from "./person-name.ts";
import { useEditPerson } from "./use-edit-person.tsx";
import { useMergePerson } from "./use-merge-person.tsx";
import { useVoiceLink } from "./use-voice-link.ts";
import { VoiceFaceIdentityCard } from "./voice-face-identity-card.tsx";

type PersonPageProps = DetailPageProps & {
  cluster: FaceCluster;
  type: FaceType;
  /** It has changed, or another one took its place. */
  onCluster: (cluster: FaceCluster) => void;
  onOpenVoicePerson?: ((id: number) => void) | undefined;
};

/** One person or pet: all their pictures by day, and what can be said about them. */
export function PersonPage({
  client,
  tileSize,
  refreshKey = 0,
  cluster,
  type,
  onCluster,
  onOpenVoicePerson,
  ...page
}: PersonPageProps) {
  const { t } = useTranslation("content");
  const { id } = cluster;
  const photos = useFacePhotos(client, id, photoCountOf(cluster));
  const identity = useIdentityLink(client, { kind: "face", id }, type === "pet");
  const voice = useVoiceLink({
    client,
    clusterId: id,
    identity,
    onChanged: (name) => name && onCluster({ ...cluster, name }),
  });
  const [moving, setMoving] = useState<{ items: readonly MediaItem[]; isNew: boolean }>();
  const [toAlbum, setToAlbum] = useState<readonly MediaItem[]>();

  /** Counts and covers are those of the device, whatever was done here. */
  const [attempt, setAttempt] = useState(0);
  /** So many pictures the device had when they were last read. */
  const countThen = useRef<number>(undefined);
  const [changes, setChanges] = useState(0);
  const hear = useEffectEvent((found: FaceCluster) => {
    const count = photoCountOf(found);
    if ((countThen.current ??= count) !== count) setChanges((before) => before + 1);
    onCluster(found);
  });
  useEffect(() => {
    const { take, end } = ownLife(() => attempt >= 0);
    findFace(client, type, id).then(
      (found) => found && take(found, (cluster) => hear(cluster)),
      (error: unknown) => console.info("[photos] somebody can't be read anew", error),
    );
    return end;
  }, [client, type, id, attempt]);
  const readAgain = () => setAttempt((before) => before + 1);
  /** What is on its way doesn't know of it yet. */
  const changed = (next: FaceCluster) => {
    onCluster(next);
    readAgain();
  };
  const refresh = () => {
    countThen.current = undefined;
    photos.refresh();
    readAgain();
  };
  const refreshNow = useEffectEvent(refresh);
  const reading = refreshKey + changes;
  const known = useRef(reading);
  useEffect(() => {
    if (known.current !== reading) refreshNow();
    known.current = reading;
  }, [reading]);
  // Another window or computer may have changed them meanwhile. The pictures are read again only when there are more or fewer.
  const comeBack = useEffectEvent(() => (photos.failure === undefined ? readAgain() : refresh()));
  useEffect(() => onFocus(() => comeBack()), []);

  const merging = useMergePerson({ client, type, onMerged: (into) => (into.id === id ? refresh() : onCluster(into)) });
  const editing = useEditPerson({
    offerMerge: merging.offer,
    client,
    type,
    linkOf: () => identity.link,
    onLinkChanged: () => void identity.reload(),
    onSaved: (next, link) => {
      if (type === "human") identity.setLink(link);
      changed(next);
    },
  });

  const tell = (cause: unknown) =>
    notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.operationFailed")), { cause });
  const move = async (to: { target_id: number } | { name: string }) => {
    const items = moving?.items ?? [];
    await photos.move(new Set(items.map(({ path }) => path)), to);
    notify.success(t("photoAlbum.people.moved", counted(items.length)));
    setMoving(undefined);
    refresh();
  };
  const hide = async () => {
    try {
      await client.updateFaceCluster(id, { hidden: !cluster.hidden });
      changed({ ...cluster, hidden: !cluster.hidden });
      if (!cluster.hidden) notify.success(sayOfPerson("hiddenToast", cluster));
    } catch (cause) {
      tell(cause);
    }
  };
  const setCover = async ({ path }: MediaItem) => {
    const [face] = photos.facesOf(new Set([path]));
    if (face === undefined) return;
    try {
      await client.updateFaceCluster(id, { cover_face_id: face });
      notify.success(t("photoAlbum.toasts.coverSet"));
      readAgain();
    } catch (cause) {
      notify.error(photoAlbumErrorText(cause, t("photoAlbum.errors.coverSetFailed")), { cause });
    }
  };
  const act = (key: string) => {
    if (key === "merge") merging.merge(cluster);
    else if (key === "unlink") void voice.unlink();
    else void hide();
  };
  const { source, failure, isRead } = photos;
  const relationship = relationshipText(cluster.relationship);
  const amount = t("photoAlbum.itemCount", counted(photoCountOf(cluster)));
  const canEdit = type === "pet" || identity.phase === "ready";
  const instead =
    source.total > 0 ? undefined : failure ? (
      <DataUnavailableState className="flex-1" availability="failed" onAction={refresh} />
    ) : isRead ? (
      <EmptyState className="flex-1" icon={Images} title={t("photoAlbum.people.empty")} />
    ) : undefined;
  return (
    <>
      <PhotoDetail
        {...page}
        client={client}
        isRound
        backLabel={t("photoAlbum.people.back")}
        renderPortrait={(size) => <Face client={client} cluster={cluster} type={type} size={size} />}
        name={personName(cluster)}
        onRename={canEdit ? () => editing.edit(cluster) : undefined}
        subtitle={relationship ? `${relationship} · ${amount}` : amount}
        note={
          type === "human" && (
            <VoiceFaceIdentityCard
              client={client}
              name={cluster.name}
              identity={identity}
              voice={voice}
              onOpenVoicePerson={onOpenVoicePerson}
            />
          )
        }
        actions={
          <>
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={t("photoAlbum.actions.addToAlbum")}
              disabled={!source.total}
              onClick={() => void photos.loadAll().then(setToAlbum, tell)}
            >
              <BookImage className="size-4.5" />
            </Button>
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={t("photoAlbum.people.download")}
              disabled={!source.total}
              onClick={() =>
                void photos
                  .loadAll()
                  .then((items) => downloadMediaItems(client, items))
                  .catch(tell)
              }
            >
              <Download className="size-4.5" />
            </Button>
            <Dropdown
              placement="bottomRight"
              items={[
                { key: "merge", label: t("photoAlbum.people.merge"), icon: <Combine /> },
                {
                  key: "hide",
                  label: t(cluster.hidden ? "photoAlbum.people.unhide" : "photoAlbum.people.hide"),
                  icon: cluster.hidden ? <Eye /> : <EyeOff />,
                },
                ...(identity.phase === "ready" && identity.link
                  ? [{ key: "unlink", label: t("photoAlbum.identityLink.unlink"), icon: <MicOff /> }]
                  : []),
              ]}
              onSelect={act}
            >
              <Button
                variant="ghost"
                size="icon-sm"
                aria-label={t("photoAlbum.people.actions", { name: personName(cluster) })}
              >
                <Ellipsis className="size-4.5" />
              </Button>
            </Dropdown>
          </>
        }
        instead={instead}
        grid={{
          source,
          listKey: `person ${id}`,
          mode: hasThinDays(source.runs) ? "month" : "day",
          tileSize,
          onChanged: refresh,
          onSetCover: setCover,
          actions: [
            {
              key: "move",
              label: t("photoAlbum.people.move"),
              icon: <UserRoundPen />,
              act: (items) => setMoving({ items, isNew: false }),
            },
            {
              key: "split-to-new",
              label: t("photoAlbum.people.split"),
              icon: <UserRoundPlus />,
              act: (items) => setMoving({ items, isNew: true }),
            },
          ],
        }}
      />
      {editing.element}
      {merging.element}
      {moving && !moving.isNew && (
        <FacePickerModal
          client={client}
          type={type}
          title={t("photoAlbum.people.moveTitle")}
          except={id}
          onPick={(target) => void move({ target_id: target.id }).catch(tell)}
          onNew={() => setMoving({ ...moving, isNew: true })}
          onClose={() => setMoving(undefined)}
        />
      )}
      {moving?.isNew && (
        <AlbumNameDialog
          title={t("photoAlbum.people.splitTitle")}
          submitLabel={t("photoAlbum.people.save")}
          longest={LONGEST_NAME}
          onSubmit={(name) => move({ name: name.trim() })}
          onClose={() => setMoving(undefined)}
        />
      )}
      {toAlbum && (
        <AddToAlbumModal client={client} items={toAlbum} onAdded={() => {}} onClose={() => setToAlbum(undefined)} />
      )}
    </>
  );
}
