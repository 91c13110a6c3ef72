import { LoaderCircle, RotateCw } from "lucide-react";
import type { MouseEvent, ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "#src/components/ui/tooltip.tsx";
import { useTranslation } from "#src/i18n/chat.ts";

type Retry = { onRetry?: (() => void) | undefined };

/** `light` stands on a picture. */
export function RetryUploadButton({ onRetry, light = false }: Retry & { light?: boolean }) {
  const { t } = useTranslation("chat");
  const retry = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onRetry?.();
  };
  return (
    <IconTooltipButton
      label={t("pending.retryUpload")}
      disabled={!onRetry}
      className={cn(
        "pointer-events-auto grid size-7 shrink-0 cursor-pointer place-items-center rounded-full transition-colors",
        light ? "bg-danger text-on-brand" : "text-error hover:bg-error-soft",
      )}
      onClick={retry}
    >
      <RotateCw className="size-3.5" strokeWidth={2} aria-hidden />
    </IconTooltipButton>
  );
}

export function AttachmentStatusOverlay({
  uploading = false,
  failed = false,
  onRetry,
}: Retry & { uploading?: boolean; failed?: boolean }) {
  if (!uploading && !failed) return null;
  return (
    <span className="pointer-events-none absolute inset-0 grid place-items-center rounded-control bg-black/20 text-white">
      {failed ? (
        <RetryUploadButton light onRetry={onRetry} />
      ) : (
        <LoaderCircle className="motion-turn size-4.5" strokeWidth={2} aria-hidden />
      )}
    </span>
  );
}

/** Says of a failed file what went wrong. */
export function UploadErrorTooltip({ error, children }: { error?: string | undefined; children: ReactNode }) {
  const { t } = useTranslation("chat");
  const reason = error || t("pending.uploadFailed");
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex */}
        <span role="group" tabIndex={0} className="rounded-control" aria-label={t("pending.viewFailReason") + reason}>
          {children}
        </span>
      </TooltipTrigger>
      <TooltipContent side="top" variant="danger">
        {reason}
      </TooltipContent>
    </Tooltip>
  );
}
