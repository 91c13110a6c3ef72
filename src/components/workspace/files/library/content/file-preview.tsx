import { FileType, type NasFileItem } from "#shared/device-files.ts";
import { FilePreviewContent } from "#src/components/preview/file-preview-content.tsx";
import { UnsupportedPreview } from "#src/components/preview/unsupported-preview.tsx";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";

export const isArchiveItem = ({ filename, file_type }: Pick<NasFileItem, "filename" | "file_type">): boolean =>
  inferFileType(filename, file_type) === FileType.Archive;

type FilePreviewProps = {
  item: NasFileItem;
  client: LocalServerClient;
  /** Where its reader is, in pixels. */
  position: number | undefined;
  onPosition: (position: number) => void;
};

/** A file of the library, as far as it can be shown. Everything else that can be done with it is in its row's menu. */
export function ContextFilePreview({ item, client, position, onPosition }: FilePreviewProps) {
  const { path, filename, size, file_type: fileType, uni_key: uniKey, updated_at, btime = 0, created_at } = item;
  const file = { client, path, filename, size, fileType, uniKey };
  return (
    <section data-context-preview={path} data-on-sheet="" className="min-h-0 flex-1">
      {isArchiveItem(item) ? (
        <UnsupportedPreview {...file} />
      ) : (
        <FilePreviewContent
          bare
          contextSearchToolbar
          // In the bar above, which names the file.
          searchButtonClassName="-top-11 right-[calc(3.25rem+var(--more-tools,0px))]"
          preservePreviousImage
          initialReadingPosition={position}
          onReadingPositionChange={onPosition}
          {...file}
          contentVersion={updated_at}
          createdAt={btime > 0 ? btime : created_at}
        />
      )}
    </section>
  );
}
