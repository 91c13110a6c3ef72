import "#src/i18n/profile.ts";
import { Maximize2, X } from "lucide-react";
import { useState } from "react";
import { DrawnPage } from "#src/components/preview/drawn-page.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { ViewerOverlay } from "#src/components/ui/viewer-overlay.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { desktop } from "#src/utils/desktop.ts";
import type { Canvas } from "./card-data.ts";

/**
 * Most agents draw on white. In the dark theme that becomes dark and its colours stay; a page with a ground or pictures of
 * its own is only dimmed.
 */
const darkLook = (html: string): string =>
  /background|color-scheme|<(?:img|video|canvas)|url\(/i.test(html)
    ? "dark:brightness-75"
    : "dark:invert-90 dark:hue-rotate-180";

/** A page that an agent has drawn. It may run its scripts and reach nothing else. */
export function CanvasPreview({ data: { title, htmlContent } }: { data: Canvas }) {
  const { t } = useTranslation(["chat", "profile", "common"]);
  const [isFull, setFull] = useState(false);
  const heading = [title, t("chat:preview")].filter(Boolean).join(" ");
  // The small one stands beside the field in which the user writes. In a plain browser its scripts could take the keys.
  const frame = (className: string, runs: boolean) => (
    <DrawnPage
      tabIndex={isFull ? undefined : -1}
      title={title ?? "Canvas preview"}
      html={htmlContent}
      runs={runs}
      className={cn("w-full bg-white", darkLook(htmlContent), className)}
    />
  );
  const close = () => setFull(false);
  const label = t("profile:shortcutActions.toggleFullscreen");
  return (
    <>
      {/* The box and its button stay: nothing moves behind the full page, and the focus has a place to return to. */}
      <div className="relative aspect-4/3 w-full max-w-[420px] overflow-hidden rounded-card border border-line-strong">
        {!isFull && frame("pointer-events-none h-full", desktop() !== undefined)}
        <IconTooltip label={label}>
          <button
            type="button"
            aria-label={label}
            className="absolute top-2 right-2 grid size-8 cursor-pointer place-items-center rounded-control border border-line-strong bg-elevated text-secondary hover:text-primary"
            onClick={() => setFull(true)}
          >
            <Maximize2 className="size-4" strokeWidth={1.75} aria-hidden />
          </button>
        </IconTooltip>
      </div>
      {isFull && (
        <ViewerOverlay open onClose={close} ariaLabel={heading} maskClosable={false}>
          <header className={cn("flex h-14 shrink-0 items-center gap-3 px-4", "desktop" in window && "pl-[84px]")}>
            <Button variant="ghost" size="sm" onClick={close}>
              <X aria-hidden /> {t("common:back")}
            </Button>
            <h2 className="min-w-0 flex-1 truncate text-center text-small font-medium">{title && heading}</h2>
            <span className="w-16" />
          </header>
          {frame("min-h-0 flex-1", true)}
        </ViewerOverlay>
      )}
    </>
  );
}
