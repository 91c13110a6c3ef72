import { Images } from "lucide-react";
import type { ReactNode } from "react";
import { FileType } from "#shared/device-files.ts";
import type { MediaItem } from "#shared/media-item.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { MediaSource, TimelineState } from "#src/stores/photos/media-timeline.ts";
import { useMediaTimeline } from "#src/stores/photos/use-media-timeline.ts";
import { MediaTimelineGrid } from "./timeline/media-timeline-grid.tsx";

const TILE = 112;
const PICTURES = [FileType.Image];
const NONE: ReadonlySet<string> = new Set();

type PhotoPickerProps = {
  client: LocalServerClient;
  title: string;
  footer?: ReactNode;
  onPick: (item: MediaItem) => void;
  onClose: () => void;
};

type PickerOfProps = PhotoPickerProps & {
  source: MediaSource;
  moved?: TimelineState["moved"];
  /** In place of the pictures, when there are none. */
  instead?: ReactNode;
};

/** Takes one picture of a list. */
export function PhotoPickerOf({ title, footer, onClose, onPick, instead, ...pictures }: PickerOfProps) {
  return (
    <Modal
      open
      title={title}
      width="max-w-200"
      bodyClassName="flex h-[60vh] ps-0 pe-4 pt-3"
      footer={footer}
      onClose={onClose}
    >
      {instead ?? (
        <MediaTimelineGrid
          {...pictures}
          listKey="one"
          mode="day"
          tileSize={TILE}
          selected={NONE}
          onOpen={(place) => {
            const item = pictures.source.item(place);
            if (item) onPick(item);
          }}
        />
      )}
    </Modal>
  );
}

/** Takes one picture out of the device's library. */
export function PhotoPicker(props: PhotoPickerProps) {
  const { t } = useTranslation("content");
  const { source, moved, phase, refresh } = useMediaTimeline(props.client, 0, PICTURES);
  const instead =
    phase === "failed" ? (
      <DataUnavailableState className="flex-1" availability="failed" onAction={() => void refresh()} />
    ) : phase === "ready" && !source.total ? (
      <EmptyState className="flex-1" icon={Images} title={t("photoAlbum.empty.title")} />
    ) : undefined;
  return <PhotoPickerOf {...props} source={source} moved={moved} instead={instead} />;
}
