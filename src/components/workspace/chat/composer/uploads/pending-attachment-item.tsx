import { SquareDashedMousePointer, TextQuote, X } from "lucide-react";
import { useState } from "react";
import { FileType } from "#shared/device-files.ts";
import { DevicePicture } from "#src/components/preview/device-picture.tsx";
import { useSessionName } from "#src/components/preview/session-name.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { usePreviewUnavailableNotice } from "#src/components/workspace/chat-content/media/use-preview-unavailable-notice.tsx";
import { FileTypeIcon, getFileConfig, getFileTypeConfig } from "#src/components/preview/file-type-icon.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { isLocalAttachment } from "./attachment.ts";
import { LocalPicture } from "./local-picture.tsx";
import { AttachmentStatusOverlay, RetryUploadButton, UploadErrorTooltip } from "./upload-state.tsx";

type Actions = { onRemove: () => void; onRetry?: (() => void) | undefined; onPreview: (url: string) => void };

const KINDS: Partial<Record<string, FileType>> = { audio: FileType.Audio, video: FileType.Video, folder: FileType.Dir };

/** A file that goes with the next message. */
export function PendingAttachmentItem({ attachment, ...actions }: Actions & { attachment: MessageAttachment }) {
  if (attachment.appElement) return <ElementItem name={attachment.name} onRemove={actions.onRemove} />;
  const failed = attachment["uploadStatus"] === "failed";
  const Item = attachment.type === "image" ? PictureItem : FileItem;
  const item = <Item {...actions} attachment={attachment} uploading={attachment["uploadStatus"] === "uploading"} />;
  if (!failed) return item;
  const error = attachment["uploadError"];
  return <UploadErrorTooltip error={typeof error === "string" ? error : undefined}>{item}</UploadErrorTooltip>;
}

/** Something in an app, at which the user has pointed. */
const ElementItem = ({ name, onRemove }: { name: string; onRemove: () => void }) => (
  <span className="flex h-[30px] max-w-60 items-center gap-2 rounded-control border border-line-strong pr-1.5 pl-2.5 text-footnote text-secondary">
    <SquareDashedMousePointer className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
    <span className="min-w-0 truncate">{name}</span>
    <RemoveButton name={name} className="text-rest hover:bg-fill hover:text-primary" onRemove={onRemove} />
  </span>
);

type ItemProps = Actions & { attachment: MessageAttachment; uploading: boolean };

function PictureItem({ attachment, uploading, onRemove, onRetry, onPreview }: ItemProps) {
  // Another address may show what the last one didn't.
  const [brokenUrl, setBrokenUrl] = useState<string>();
  const failed = attachment["uploadStatus"] === "failed";
  return (
    <span className="group relative block size-12 rounded-control bg-fill">
      {!failed && (
        <PendingImagePreviewButton
          attachment={attachment}
          dimmed={uploading}
          broken={!attachment.url || brokenUrl === attachment.url}
          onBroken={() => setBrokenUrl(attachment.url)}
          onPreview={onPreview}
        />
      )}
      <AttachmentStatusOverlay uploading={uploading} failed={failed} onRetry={onRetry} />
      <RemoveButton
        name={attachment.name}
        className="absolute -top-1.5 -right-1.5 bg-primary text-elevated shown-near group-hover:opacity-100 focus-visible:opacity-100"
        onRemove={onRemove}
      />
    </span>
  );
}

type PendingImagePreviewButtonProps = {
  attachment: MessageAttachment;
  dimmed: boolean;
  broken: boolean;
  onBroken: () => void;
  onPreview: (url: string) => void;
};

export function PendingImagePreviewButton(props: PendingImagePreviewButtonProps) {
  const { attachment, dimmed, broken, onBroken, onPreview } = props;
  const { t } = useTranslation("chat");
  const unavailable = usePreviewUnavailableNotice(broken ? t("imagePreview.unavailable") : undefined);
  const look = cn(
    "size-full rounded-control object-cover outline-1 -outline-offset-1 outline-line",
    dimmed && "opacity-45",
  );
  const file = isLocalAttachment(attachment) ? attachment.file : undefined;
  return (
    <button
      type="button"
      title={attachment.name}
      aria-label={t("pending.previewImage", { name: attachment.name })}
      className="relative block size-full cursor-pointer overflow-hidden rounded-control"
      onClick={() => onPreview(attachment.url ?? "")}
      {...unavailable?.buttonProps}
    >
      {broken && (
        <span className="grid size-full place-items-center">
          <FileTypeIcon name={attachment.name} fileType={FileType.Image} />
        </span>
      )}
      {!broken && file && <LocalPicture file={file} className={look} onBroken={onBroken} />}
      {!broken && !file && attachment.url && (
        <DevicePicture src={attachment.url} loading="lazy" className={look} onError={onBroken} />
      )}
      {unavailable?.notice}
    </button>
  );
}

function FileItem({ attachment, uploading, onRemove, onRetry }: ItemProps) {
  const { t } = useTranslation("chat");
  const { path, type, size, contextLibraryType, excerpt } = attachment;
  const name = useSessionName({ client: useLocalServerClient(), path, name: attachment.name });
  const failed = attachment["uploadStatus"] === "failed";
  const progress = attachment["uploadProgress"];
  const kind = KINDS[contextLibraryType ?? type] ?? FileType.Other;
  const { icon } = kind === FileType.Dir ? getFileTypeConfig(kind) : getFileConfig(attachment.name, kind);
  const Icon = excerpt ? TextQuote : icon;
  return (
    <span className="flex h-12 max-w-60 items-center gap-2.5 rounded-control border border-line-strong pr-1.5 pl-3">
      <Icon className={cn("size-4 shrink-0", failed ? "text-error" : "text-rest")} strokeWidth={1.75} aria-hidden />
      {/* As wide as the progress, or the files behind it would move when it is there. */}
      <span className="min-w-24 flex-1">
        <span className="block truncate text-footnote">{name}</span>
        {uploading ? (
          <Progress
            value={typeof progress === "number" ? progress : 0}
            ariaLabel={t("pending.uploading", { name })}
            className="mt-1 mb-1 w-24"
          />
        ) : (
          <span className={cn("block truncate text-caption", failed ? "text-error" : "text-tertiary")}>
            {failed ? t("pending.notUploaded") : (excerpt?.filename ?? (size !== undefined && formatBytes(size)))}
          </span>
        )}
      </span>
      {failed && <RetryUploadButton onRetry={onRetry} />}
      <RemoveButton name={name} className="text-rest hover:bg-fill hover:text-primary" onRemove={onRemove} />
    </span>
  );
}

function RemoveButton({ name, className, onRemove }: { name: string; className: string; onRemove: () => void }) {
  const { t } = useTranslation("chat");
  return (
    <IconTooltipButton
      label={t("pending.remove", { name })}
      className={cn("grid size-5 shrink-0 cursor-pointer place-items-center rounded-full transition", className)}
      onClick={onRemove}
    >
      <X className="size-3.5" strokeWidth={2} aria-hidden />
    </IconTooltipButton>
  );
}
