import { X } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { ViewerOverlay } from "#src/components/ui/viewer-overlay.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { MediaPreview, type MediaPreviewProps } from "./media-preview.tsx";

/** Pictures, films and sounds of a list over the whole page, one at a time. */
export function MediaPreviewOverlay(props: Omit<MediaPreviewProps, "closing" | "isWindow">) {
  const { t } = useTranslation("content");
  const { onClose, sequence, initialPlace } = props;
  return (
    <ViewerOverlay open onClose={onClose} ariaLabel={sequence.item(initialPlace)?.filename ?? ""}>
      <MediaPreview
        {...props}
        closing={
          <IconTooltipButton
            label={t("mediaPreview.close")}
            className="grid size-9 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary"
            onClick={onClose}
          >
            <X className="size-4.5" strokeWidth={1.75} aria-hidden />
          </IconTooltipButton>
        }
      />
    </ViewerOverlay>
  );
}
