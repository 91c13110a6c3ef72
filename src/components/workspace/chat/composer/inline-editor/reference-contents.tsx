import { File, Folder, Image, Video } from "lucide-react";
import { useState } from "react";
import { isDrawing } from "#src/components/preview/device-picture.tsx";
import { useSessionName } from "#src/components/preview/session-name.tsx";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";

type ReferenceContentsProps = Pick<MessageAttachment, "name" | "path" | "type" | "url" | "contextLibraryType">;

const ICONS: Readonly<Record<string, typeof File>> = { image: Image, video: Video };

/** A file or folder within a line of text. */
export function ReferenceContents({ name, path, type, url, contextLibraryType }: ReferenceContentsProps) {
  const shownName = useSessionName({ client: useLocalServerClient(), path, name });
  const [brokenUrl, setBrokenUrl] = useState<string>();
  const isFolder = contextLibraryType === "folder";
  const Icon = isFolder ? Folder : (ICONS[type] ?? File);
  return (
    <span className="flex h-full min-w-0 items-center gap-1 rounded-chip bg-brand-soft px-1 text-small text-accent">
      {!isFolder && type === "image" && url && url !== brokenUrl && !isDrawing(url) ? (
        <img src={url} alt="" className="size-5 shrink-0 object-contain" onError={() => setBrokenUrl(url)} />
      ) : (
        <Icon className="mx-0.5 size-4 shrink-0" strokeWidth={1.75} aria-hidden />
      )}
      <span className="max-w-48 truncate">{shownName}</span>
    </span>
  );
}
