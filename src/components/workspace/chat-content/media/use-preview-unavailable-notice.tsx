import { type ReactNode, useEffect, useId, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";

const NOTICE_VISIBLE_MS = 3000;

type PreviewUnavailableNotice = {
  /** For the thumbnail's button, which must position the notice. */
  buttonProps: { "aria-disabled": true; "aria-describedby": string; onClick: () => void; onBlur: () => void };
  notice: ReactNode;
};

/**
 * Says on a thumbnail why it can't be opened. A line and a flag, no tooltip, because a long conversation has many
 * thumbnails.
 */
export function usePreviewUnavailableNotice(hint: string | undefined): PreviewUnavailableNotice | undefined {
  const id = useId();
  const [isVisible, setVisible] = useState(false);
  useEffect(() => {
    if (!isVisible) return;
    const timer = setTimeout(() => setVisible(false), NOTICE_VISIBLE_MS);
    return () => clearTimeout(timer);
  }, [isVisible]);
  if (!hint) return undefined;
  return {
    buttonProps: {
      "aria-disabled": true,
      "aria-describedby": id,
      onClick: () => setVisible(true),
      onBlur: () => setVisible(false),
    },
    notice: (
      <span
        id={id}
        role="status"
        data-visible={isVisible || undefined}
        className={cn(
          isVisible ? "absolute inset-x-0 bottom-0 bg-scrim px-2 py-1 text-caption text-on-brand" : "sr-only",
        )}
      >
        {hint}
      </span>
    ),
  };
}
