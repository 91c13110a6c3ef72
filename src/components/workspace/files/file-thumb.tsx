import { FileType, type NasFileItem } from "#shared/device-files.ts";
import { mediaItem } from "#shared/media-item.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { TilePicture } from "#src/components/workspace/photos/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

type Entry = Pick<NasFileItem, "path" | "filename" | "is_dir" | "file_type" | "size" | "created_at" | "updated_at">;

export const kindOf = ({ filename, file_type: type, is_dir: isDir }: Entry) =>
  isDir ? FileType.Dir : inferFileType(filename, type);

export const hasPicture = (item: Entry): boolean => kindOf(item) === FileType.Image || kindOf(item) === FileType.Video;

type FileThumbProps = {
  item: Entry;
  client: LocalServerClient | null;
  /** Of the picture that the device makes. */
  size: number;
  icon?: number;
  /** Only what the browser has anyway: the entry flies by. */
  waits?: boolean;
};

/** A small picture of what can be seen. For all else, and as long as the device hasn't made it, the sign of its kind. */
export function FileThumb({ item, client, size, icon = 16, waits = false }: FileThumbProps) {
  const kind = kindOf(item);
  const sign = <FileTypeIcon name={item.is_dir ? "" : item.filename} fileType={kind} size={icon} />;
  const media = client && hasPicture(item) && mediaItem({ ...item, taken_at: 0, file_type: kind });
  if (!media) return sign;
  return <TilePicture key={item.path} client={client} item={media} size={size} waits={waits} cover={sign} />;
}
