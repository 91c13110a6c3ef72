import { FileType } from "#shared/device-files.ts";
import type { ProducedFile } from "#src/utils/chat-text/produced-files-view.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

/** A file that an agent made, as the photo library and its viewer know pictures, films and sounds. */
export function toMediaItem({ path, name, size, mtime = 0 }: Omit<ProducedFile, "mtime"> & { mtime?: number }) {
  const kind = inferFileType(name);
  return {
    path,
    filename: name,
    file_type: kind === FileType.Image || kind === FileType.Video ? kind : FileType.Audio,
    size,
    created_at: mtime,
    updated_at: mtime,
    taken_at: mtime,
    thumbnail_ready: true,
    source: "agent",
  } as const;
}
