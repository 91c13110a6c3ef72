import { useFilePreview } from "#src/components/preview/file-preview-context.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { formatProducedFileDisplayFolder } from "#src/utils/device-files/display-path.ts";
import { useReadablePath } from "./readable-path.ts";

/** Files of the device that a reply speaks of. */
export function FileReferenceLink({ references }: { references: readonly { path: string }[] }) {
  const preview = useFilePreview();
  const readable = useReadablePath(formatProducedFileDisplayFolder);
  return references.map(({ path }) => {
    const cut = path.lastIndexOf("/");
    const filename = path.slice(cut + 1) || path;
    return (
      <button
        key={path}
        type="button"
        disabled={!preview}
        onClick={() => preview?.openFilePreview(path, { filename })}
        className="flex w-full max-w-[420px] items-center gap-2.5 rounded-card border border-line-strong px-[15px] py-2 text-left enabled:cursor-pointer enabled:hover:bg-fill-hover"
      >
        <FileTypeIcon name={filename} />
        <span className="grid min-w-0">
          <span className="truncate text-small font-medium">{filename}</span>
          <span className="truncate text-caption text-tertiary">{readable(path.slice(0, Math.max(cut, 0)))}</span>
        </span>
      </button>
    );
  });
}
