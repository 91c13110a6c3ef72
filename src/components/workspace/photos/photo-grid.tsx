import { BookImage, BookX, Download, Heart, ImageUp, MessageSquarePlus, SquareCheck, Trash2 } from "lucide-react";
import { type ComponentProps, type MouseEvent, type ReactNode, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { MediaItem } from "#shared/media-item.ts";
import { openNativeMediaPreview } from "#src/components/preview/native-preview.ts";
import { ContextMenu, type MenuItem } from "#src/components/ui/context-menu.tsx";
import { lineOfRowKey, withRowKeys } from "#src/components/ui/menu/row-keys.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { runDeleteWithPolicy } from "#src/stores/device-files/deletion.ts";
import type { MediaSource } from "#src/stores/photos/media-timeline.ts";
import { isComposing } from "#src/utils/composing.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { withoutThose } from "#src/utils/without-those.ts";
import { AddToAlbumModal } from "./albums/add-to-album-modal.tsx";
import { askWorkspace } from "./ask-workspace.ts";
import { downloadMediaItems } from "./media-downloads.ts";
import {
  postMediaPreviewEvent,
  useMediaPreviewWindowSource,
  useMediaPreviewWindowSync,
} from "./media-preview/media-preview-events.ts";
import { FloatingSelectionBar, SelectionBarAction } from "./selection/floating-selection-bar.tsx";
import { allOf } from "./selection/timeline-ids.ts";
import { useTimelineSelection } from "./selection/use-timeline-selection.ts";
import { MediaTimelineGrid } from "./timeline/media-timeline-grid.tsx";
import { useFavoriteMarks } from "./use-favorite-marks.ts";
import { useWithoutGone } from "./use-without-gone.ts";

export type PhotoGridProps = Omit<
  ComponentProps<typeof MediaTimelineGrid>,
  "selected" | "onSelect" | "isFavorite" | "onToggleFavorite" | "onOpen" | "bottomRoom"
> & {
  /** These pictures have gone, or some of which nobody knows which. */
  onChanged: (paths: readonly string[]) => void;
  /** In an album. They stay in the library. False when it didn't work, which the user has heard then. */
  onRemoveFromAlbum?: (items: readonly MediaItem[]) => Promise<boolean>;
  onSetCover?: (item: MediaItem) => Promise<unknown>;
  /** What only this list offers, for one picture and for all that are selected. */
  actions?: readonly PhotoAction[];
};

export type PhotoAction = {
  key: string;
  label: string;
  icon: ReactNode;
  act: (items: readonly MediaItem[]) => void;
};

const MediaPreviewOverlay = laterComponent(
  async () => (await import("./media-preview/media-preview-overlay.tsx")).MediaPreviewOverlay,
);

/** What is deleted at once in another window is told one by one. */
const GATHER_MS = 100;
/** The last row isn't hidden by what floats above it. */
const BAR_ROOM = 72;

/** A grid of pictures with everything that can be done to them. */
export function PhotoGrid(props: PhotoGridProps) {
  const { client, source: listed, moved, onChanged, onRemoveFromAlbum, onSetCover, actions = [], ...grid } = props;
  const { t } = useTranslation("content");
  const { source, hide } = useWithoutGone(listed);
  const { selected, setSelected, load: chosenItems, isEach } = useTimelineSelection(source, moved);
  const [isBusy, setBusy] = useState(false);
  const [opened, setOpened] = useState<{ place: number; among: MediaSource }>();
  // A favourite whose mark is taken off stays before the user's eyes: the same press gives it back. What has come since the
  // viewer was opened is in it, too.
  const among = opened?.among.without && source.total < opened.among.total ? opened.among : source;
  const [pointed, setPointed] = useState<MediaItem>();
  const [toAlbum, setToAlbum] = useState<readonly MediaItem[]>();
  const favorites = useFavoriteMarks(client);
  const { isFavorite } = favorites;

  const toggleFavorite = async (item: MediaItem, wanted = !isFavorite(item)): Promise<boolean> => {
    try {
      await favorites.set(item, wanted);
      return true;
    } catch (cause) {
      notify.error(changeFailureText(cause, t("mediaPreview.favoriteFailed")), { cause });
      return false;
    }
  };
  const areFavorites = isEach(isFavorite);
  /** Marks all that aren't marked yet; when all are, the marks go. A device that refuses one isn't asked for hundreds. */
  const markAll = async (items: readonly MediaItem[]) => {
    for (const item of items)
      if (isFavorite(item) === areFavorites && !(await toggleFavorite(item, !areFavorites))) return;
  };

  /** Does something with all that is selected, also with what nobody has seen yet. */
  const withChosen = async (work: (items: MediaItem[]) => unknown) => {
    setBusy(true);
    try {
      const items = await chosenItems();
      await work(items);
    } catch (cause) {
      notify.error(t("photoAlbum.errors.selectionFailed"), { cause });
    }
    setBusy(false);
  };
  const download = (items: readonly MediaItem[]) => downloadMediaItems(client, items);
  const toChat = async (items: readonly MediaItem[]) => {
    if ((await askWorkspace(client, "chat", items)) === false) notify.error(t("photoAlbum.errors.operationFailed"));
  };
  /** Those that are chosen beside them stay so. */
  const unselect = (paths: readonly string[]) =>
    setSelected((old) => (paths.some((path) => old.has(path)) ? withoutThose(old, paths) : old));
  const takeAway = (paths: readonly string[]) => {
    hide(paths);
    unselect(paths);
    const gone = new Set(paths);
    setOpened((now) => now && { ...now, among: now.among.without?.(gone) ?? now.among });
  };
  const onGone = (paths: readonly string[]) => {
    takeAway(paths);
    onChanged(paths);
  };
  /** Pictures were deleted here; other windows may show them. */
  const onDeleted = (paths: readonly string[]) => {
    for (const path of paths) postMediaPreviewEvent({ type: "deleted", deviceSn: client.deviceSn, path });
    onGone(paths);
  };
  const removeFromAlbum =
    onRemoveFromAlbum &&
    (async (items: readonly MediaItem[]) => {
      if (await onRemoveFromAlbum(items)) takeAway(items.map(({ path }) => path));
    });
  const remove = (items: readonly MediaItem[]) => {
    const wanted = items.map(({ path }) => path);
    runDeleteWithPolicy(client, wanted, {
      displayName: items.length === 1 ? items[0]?.filename : undefined,
      onSettled: (outcome, paths) => {
        // What has gone would still be counted among the selected ones. One can go on with the rest.
        unselect(outcome.status === "success" ? paths : [...withoutThose(new Set(paths), outcome.left)]);
        if (outcome.status === "success" && outcome.result.skipped_files === 0) onDeleted(paths);
        else onChanged([]);
      },
    });
  };

  const { sourceId, giveRun } = useMediaPreviewWindowSource(client, source);
  const goneElsewhere = useRef<string[]>([]);
  useMediaPreviewWindowSync(client, {
    onDeleted: (path) => {
      if (goneElsewhere.current.push(path) === 1) setTimeout(() => onGone(goneElsewhere.current.splice(0)), GATHER_MS);
    },
  });
  /** In a window of its own, which is told of more pictures as it needs them, or over the page. */
  const open = async (place: number) => {
    const { items, initialIndex } = giveRun(place);
    const isOpen = await openNativeMediaPreview(client, {
      items,
      initialIndex,
      sourceId,
      hasMore: items.length < source.total || source.isGrowing === true,
      canDelete: true,
      allowAddToAlbum: true,
    });
    if (!isOpen) setOpened({ place, among: source });
  };

  const toggle = ({ path }: MediaItem) =>
    setSelected((old) => (old.has(path) ? withoutThose(old, [path]) : new Set([...old, path])));
  const menu = (item: MediaItem): MenuItem[] => [
    { key: "select", label: t("photoAlbum.actions.select"), icon: <SquareCheck />, onClick: () => toggle(item) },
    {
      key: "favorite",
      label: t(isFavorite(item) ? "photoAlbum.actions.unfavorite" : "photoAlbum.actions.favorite"),
      icon: <Heart />,
      onClick: () => void toggleFavorite(item),
    },
    {
      key: "album",
      label: t("photoAlbum.actions.addToAlbum"),
      icon: <BookImage />,
      onClick: () => setToAlbum([item]),
    },
    ...(onSetCover
      ? [
          {
            key: "cover",
            label: t("photoAlbum.actions.setCover"),
            icon: <ImageUp />,
            onClick: () => void onSetCover(item),
          },
        ]
      : []),
    ...(removeFromAlbum
      ? [
          {
            key: "remove",
            label: t("photoAlbum.actions.removeFromAlbum"),
            icon: <BookX />,
            onClick: () => void removeFromAlbum([item]),
          },
        ]
      : []),
    ...actions.map(({ key, label, icon, act }) => ({ key, label, icon, onClick: () => act([item]) })),
    {
      key: "chat",
      label: t("photoAlbum.actions.chat"),
      icon: <MessageSquarePlus />,
      onClick: () => void toChat([item]),
    },
    {
      key: "download",
      label: t("photoAlbum.actions.download"),
      icon: <Download />,
      onClick: () => void download([item]),
    },
    { key: "divider", type: "divider" },
    {
      key: "delete",
      label: t("photoAlbum.actions.delete"),
      icon: <Trash2 />,
      danger: true,
      onClick: () => remove([item]),
    },
  ];
  /** What can be done with all that is selected, in the bar below and in the menu of each of them. */
  const chosenActions: readonly {
    key: string;
    label: string;
    icon: ReactNode;
    act: (items: MediaItem[]) => unknown;
  }[] = [
    { key: "album", label: t("photoAlbum.actions.addToAlbum"), icon: <BookImage />, act: setToAlbum },
    ...(removeFromAlbum
      ? [
          {
            key: "remove",
            label: t("photoAlbum.actions.removeFromAlbum"),
            icon: <BookX />,
            act: removeFromAlbum,
          },
        ]
      : []),
    ...actions,
    {
      key: "favorite",
      label: t(areFavorites ? "photoAlbum.actions.unfavorite" : "photoAlbum.actions.favorite"),
      icon: <Heart />,
      act: markAll,
    },
    { key: "chat", label: t("photoAlbum.actions.chat"), icon: <MessageSquarePlus />, act: toChat },
    { key: "download", label: t("photoAlbum.actions.download"), icon: <Download />, act: download },
    { key: "delete", label: t("photoAlbum.actions.delete"), icon: <Trash2 />, act: remove },
  ];
  const menuOfChosen = () =>
    chosenActions.flatMap(({ act, ...action }): MenuItem[] => {
      const item = { ...action, disabled: isBusy, onClick: () => void withChosen(act) };
      return item.key === "delete"
        ? [
            { key: "divider", type: "divider" },
            { ...item, danger: true },
          ]
        : [item];
    });
  const itemUnder = (target: EventTarget) => {
    const tile = (target as Element).closest<HTMLElement>("[data-timeline-index]");
    return tile ? source.item(Number(tile.dataset["timelineIndex"])) : undefined;
  };
  const onContextMenuCapture = ({ target }: MouseEvent) => {
    const item = itemUnder(target);
    flushSync(() => setPointed(item));
  };

  return (
    <>
      <ContextMenu
        isList
        items={withRowKeys(
          !pointed ? [] : selected.size > 1 && selected.has(pointed.path) ? menuOfChosen() : menu(pointed),
        )}
      >
        <div
          role="presentation"
          className="flex min-h-0 min-w-0 flex-1"
          onContextMenuCapture={onContextMenuCapture}
          onKeyDown={(event) => {
            if (isComposing(event.nativeEvent) || event.defaultPrevented) return;
            // A dialog that was opened from here hands its keys on.
            if (!event.currentTarget.contains(event.target as Node)) return;
            if (event.key === "Escape" && selected.size) setSelected(new Set());
            else if (lineOfRowKey(event) === "delete") {
              const item = itemUnder(event.target);
              if (selected.size) void withChosen(remove);
              else if (item) remove([item]);
            } else if (event.key === "a" && (event.ctrlKey || event.metaKey)) {
              event.preventDefault();
              setSelected(allOf(source));
            }
          }}
        >
          <MediaTimelineGrid
            {...grid}
            client={client}
            source={source}
            moved={moved}
            selected={selected}
            onSelect={setSelected}
            isFavorite={isFavorite}
            onToggleFavorite={(item) => void toggleFavorite(item)}
            onOpen={(place) => void open(place)}
            bottomRoom={selected.size ? BAR_ROOM : 0}
          />
        </div>
      </ContextMenu>
      {selected.size > 0 && (
        <FloatingSelectionBar
          selectionLabel={t("photoAlbum.selected", counted(selected.size))}
          disabled={isBusy}
          onCancel={() => setSelected(new Set())}
        >
          {chosenActions.map(({ key, label, icon, act }) => (
            <SelectionBarAction
              key={key}
              icon={icon}
              label={label}
              disabled={isBusy}
              onClick={() => void withChosen(act)}
            />
          ))}
        </FloatingSelectionBar>
      )}
      {toAlbum && (
        <AddToAlbumModal
          client={client}
          items={toAlbum}
          // One that wasn't chosen may have been added beside the chosen ones.
          onAdded={() => (toAlbum.length > 1 ? setSelected(new Set()) : unselect(toAlbum.map(({ path }) => path)))}
          onClose={() => setToAlbum(undefined)}
        />
      )}
      {opened !== undefined && (
        <MediaPreviewOverlay
          client={client}
          sequence={among}
          initialPlace={opened.place}
          favorites={favorites}
          canDelete
          canOrganize
          onDeleted={(path) => onDeleted([path])}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  );
}
