import { Play } from "lucide-react";
import { type ReactNode, useState } from "react";
import { FileType } from "#shared/device-files.ts";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import type { FoundFile } from "#src/services/device-files/search.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";

const THUMBNAIL = 250;

type ResultProps = {
  item: FoundFile;
  client: LocalServerClient;
  id: string;
  marked: boolean;
  onClick: () => void;
  onPoint: () => void;
};

const kindOf = ({ filename, file_type: type, is_dir: isDir }: FoundFile) =>
  isDir ? FileType.Dir : inferFileType(filename, type);

/** The picture of what has one; for all else, and until it is there, the sign of its kind. */
function Thumbnail({ item, client, size }: { item: FoundFile; client: LocalServerClient; size: number }) {
  const [state, setState] = useState<"loading" | "shown" | "broken">("loading");
  const kind = kindOf(item);
  const hasPicture = kind === FileType.Image || kind === FileType.Video;
  return (
    <>
      {state !== "shown" && <FileTypeIcon name={item.is_dir ? "" : item.filename} fileType={kind} size={size} />}
      {hasPicture && state !== "broken" && (
        <DevicePicture
          src={client.getThumbnailUrl(item.path, THUMBNAIL, item.updated_at)}
          loading="lazy"
          className="absolute inset-0 size-full object-cover"
          onLoad={() => setState("shown")}
          onError={() => setState("broken")}
        />
      )}
    </>
  );
}

const Result = ({
  item,
  id,
  marked,
  onClick,
  onPoint,
  className,
  children,
}: Omit<ResultProps, "client"> & { className: string; children: ReactNode }) => (
  <button
    type="button"
    id={id}
    role="option"
    aria-selected={marked}
    aria-label={item.filename}
    title={item.filename}
    // The keyboard stays in the field.
    tabIndex={-1}
    className={cn("cursor-pointer rounded-control text-left", marked && "bg-fill", className)}
    onPointerMove={onPoint}
    onMouseDown={(event) => event.preventDefault()}
    onClick={onClick}
  >
    {children}
  </button>
);

/** One result in the list: with the words around what was found, else with its place. */
export function SearchRow({ displayPath, ...props }: ResultProps & { displayPath: string }) {
  const { item, client } = props;
  return (
    <Result {...props} className="flex h-14 w-full items-center gap-3 px-3">
      <span
        className={cn(
          "relative grid size-10 shrink-0 place-items-center overflow-hidden rounded-control text-rest",
          props.marked ? "bg-elevated" : "bg-fill",
        )}
      >
        <Thumbnail item={item} client={client} size={16} />
      </span>
      <span className="min-w-0 flex-1">
        <span dir="auto" className="block truncate text-left text-small font-medium">
          {item.filename}
        </span>
        <span className="block truncate text-footnote text-secondary">
          {item.snippet ? withoutMarks(item.snippet) : displayPath}
        </span>
      </span>
      {!item.is_dir && (
        <span className="shrink-0 text-footnote text-tertiary tabular-nums">{formatBytes(item.size)}</span>
      )}
    </Result>
  );
}

export const withoutMarks = (snippet: string): string => snippet.replaceAll(/<\/?mark>/g, "");

/** One result among the pictures. */
export function SearchGridCell(props: ResultProps) {
  const { item, client } = props;
  const kind = kindOf(item);
  const hasPicture = kind === FileType.Image || kind === FileType.Video;
  return (
    <Result {...props} className="p-1">
      <span className="relative grid aspect-square place-items-center overflow-hidden rounded-control bg-fill text-rest">
        <Thumbnail item={item} client={client} size={28} />
        {!hasPicture && (
          <span dir="auto" className="absolute inset-x-2 bottom-2 line-clamp-2 text-center text-caption text-secondary">
            {item.filename}
          </span>
        )}
        {kind === FileType.Video && (
          <span className="absolute right-1.5 bottom-1.5 grid size-5 place-items-center rounded-full bg-black/55 text-white">
            <Play className="size-3 fill-current" aria-hidden />
          </span>
        )}
      </span>
    </Result>
  );
}
