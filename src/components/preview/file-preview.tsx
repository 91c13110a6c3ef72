import { X } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { ViewerOverlay } from "#src/components/ui/viewer-overlay.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { FilePreviewContent, type FilePreviewContentProps } from "./file-preview-content.tsx";

type FilePreviewProps = Omit<FilePreviewContentProps, "bare"> & {
  open: boolean;
  onClose: () => void;
};

/** A file over the whole window. */
export function FilePreview({ open, onClose, headerActions, ...file }: FilePreviewProps) {
  const { t } = useTranslation();
  return (
    <ViewerOverlay open={open} onClose={onClose} ariaLabel={file.filename} className="bg-surface">
      <FilePreviewContent
        takesFocus
        {...file}
        headerActions={
          <>
            {headerActions}
            <IconTooltipButton
              label={t("close")}
              className="grid size-8 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary"
              onClick={onClose}
            >
              <X className="size-4" strokeWidth={1.75} aria-hidden />
            </IconTooltipButton>
          </>
        }
      />
    </ViewerOverlay>
  );
}
