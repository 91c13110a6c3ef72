import { useEffect, useMemo, useRef, useState } from "react";
import type { ViewerPayload } from "#shared/bridge/preview-calls.ts";
import { type MediaItem, mediaItem } from "#shared/media-item.ts";
import { DesktopWindowControls } from "#src/components/ui/window/desktop-window-controls.tsx";
import {
  postMediaPreviewEvent,
  subscribeMediaPreviewEvents,
  MediaPreview,
  joinRuns,
  listSequence,
  useFavoriteMarks,
} from "#src/components/workspace/photos/index.ts";
import { FileQuestions } from "#src/components/workspace/file-questions/file-questions.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useWayToDevice } from "./use-way-to-device.ts";

/** How near to an end of what is known the next pictures are asked for. */
const NEAR = 40;

const without = (path: string) => (items: readonly MediaItem[]) => items.filter((item) => item.path !== path);

type MediaViewerProps = Extract<ViewerPayload, { mode: "media" }> & { client: LocalServerClient };

/** Pictures, films and sound of a list, in a window of their own. The list gives what lies further away. */
export function MediaViewer({
  client: opened,
  items: first,
  initialIndex,
  sourceId,
  hasMore,
  canDelete,
  allowAddToAlbum,
}: MediaViewerProps) {
  const [items, setItems] = useState<readonly MediaItem[]>(() => first.flatMap((item) => mediaItem(item) ?? []));
  const sequence = useMemo(() => listSequence(items), [items]);
  const client = useWayToDevice(opened);
  const { deviceSn } = client;
  const [name, setName] = useState("Morvane Tolv");
  useEffect(() => {
    document.title = name;
  }, [name]);
  useEffect(
    () =>
      subscribeMediaPreviewEvents((news) => {
        if (news.type === "items-appended" && news.sourceId === sourceId && news.deviceSn === deviceSn)
          setItems((known) => joinRuns(known, news.items));
        else if (news.type === "deleted" && news.deviceSn === deviceSn) setItems(without(news.path));
      }),
    [deviceSn, sourceId],
  );
  /** The ends at which the list was asked already. */
  const asked = useRef(new Set<string>());
  const close = () => desktop()?.previewWindow?.closeSelf?.();
  const favorites = useFavoriteMarks(client);
  const isEmpty = !items.length;
  useEffect(() => {
    if (isEmpty) desktop()?.previewWindow?.closeSelf?.();
  }, [isEmpty]);
  return (
    <div className="h-dvh">
      <MediaPreview
        isWindow
        client={client}
        sequence={sequence}
        initialPlace={Math.min(initialIndex, items.length - 1)}
        favorites={favorites}
        canDelete={canDelete}
        canOrganize={allowAddToAlbum}
        onDeleted={(path) => {
          setItems(without(path));
          postMediaPreviewEvent({ type: "deleted", deviceSn, path });
        }}
        onItem={(item) => {
          if (!item) return;
          setName(item.filename);
          const place = sequence.placeOf(item.path);
          const end = place < NEAR ? items[0] : place >= items.length - NEAR ? items.at(-1) : undefined;
          if (!hasMore || !sourceId || !end || asked.current.has(end.path)) return;
          asked.current.add(end.path);
          postMediaPreviewEvent({ type: "need-more", deviceSn, sourceId, path: end.path });
        }}
        onClose={close}
        closing={<DesktopWindowControls />}
      />
      <FileQuestions />
    </div>
  );
}
