import { X } from "lucide-react";
import { type ReactNode, useId, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "#src/i18n/index.ts";
import { Button } from "./button.tsx";
import { cn } from "./class-names.ts";
import { DropdownPortalContainerProvider } from "./menu/portal-container.tsx";
import { OverlayContent } from "./overlay/overlay-content.tsx";
import { getOverlayRoot } from "./overlay/overlay-root.ts";
import { useAfterQuestion } from "./overlay/use-after-question.ts";
import { useDialogLayer } from "./overlay/use-dialog-layer.ts";
import { useLastZIndex, useOverlayZIndex } from "./overlay/use-overlay-z-index.ts";
import { usePresence } from "./overlay/use-presence.ts";

export type ModalProps = {
  open: boolean;
  /** Called on every way of closing. */
  onClose: () => void;
  title?: ReactNode;
  footer?: ReactNode;
  children?: ReactNode;
  /** A maximum-width class. */
  width?: string | undefined;
  /** "legacy" leaves all padding to the content. */
  appearance?: "standard" | "legacy";
  /** Whether it has a close button. */
  closable?: boolean;
  maskClosable?: boolean;
  /** Whether Escape closes. */
  keyboard?: boolean;
  closeLabel?: string | undefined;
  closeIcon?: ReactNode;
  ariaLabel?: string | undefined;
  ariaLabelledBy?: string | undefined;
  /** Where focus goes when the element that opened the dialog is gone. */
  returnFocus?: (() => Element | null | undefined) | undefined;
  /** Draws the menus of this dialog inside it, as a dialog in full screen needs. */
  containDropdowns?: boolean;
  className?: string | undefined;
  bodyClassName?: string | undefined;
  headerClassName?: string | undefined;
  titleClassName?: string | undefined;
  maskClassName?: string | undefined;
  overlayClassName?: string | undefined;
};

export function Modal({
  open: wanted,
  onClose,
  title,
  footer,
  children,
  width = "max-w-120",
  appearance = "standard",
  closable = true,
  maskClosable = true,
  keyboard = true,
  closeLabel,
  closeIcon,
  ariaLabel,
  ariaLabelledBy,
  returnFocus,
  containDropdowns = false,
  ...classes
}: ModalProps) {
  const { t } = useTranslation();
  const dialog = useRef<HTMLDivElement>(null);
  const [overlay, setOverlay] = useState<HTMLElement | null>(null);
  const titleId = useId();
  const open = useAfterQuestion(wanted);
  const z = useOverlayZIndex(open);
  const { present } = usePresence(open, 150);
  const drawnZ = useLastZIndex(z, present);
  useDialogLayer(dialog, { open, z, onClose, keyboard, returnFocus });
  if (!present || drawnZ === undefined) return null;

  const state = open ? "open" : "closed";
  const standard = appearance === "standard";
  return createPortal(
    <div
      ref={setOverlay}
      inert={!open}
      data-state={state}
      className={cn(
        "fixed inset-0 grid place-items-center p-6",
        !open && "pointer-events-none",
        classes.overlayClassName,
      )}
      style={{ zIndex: drawnZ }}
    >
      <div
        aria-hidden
        data-state={state}
        className={cn("motion-fade scrim absolute inset-0", classes.maskClassName)}
        onClick={maskClosable ? onClose : undefined}
      />
      <div
        ref={dialog}
        role="dialog"
        aria-modal
        aria-label={ariaLabel}
        aria-labelledby={ariaLabelledBy ?? (title && !ariaLabel ? titleId : undefined)}
        tabIndex={-1}
        data-state={state}
        className={cn(
          "motion-pop relative flex max-h-[85vh] w-full flex-col overflow-hidden rounded-dialog bg-elevated shadow-float",
          width,
          classes.className,
        )}
      >
        <OverlayContent open={open} z={z}>
          <DropdownPortalContainerProvider value={containDropdowns ? overlay : null}>
            {title && (
              <header
                className={cn(
                  "flex shrink-0 items-start gap-4 px-6 pt-6",
                  closable && "pr-14",
                  classes.headerClassName,
                )}
              >
                <h2
                  id={titleId}
                  className={cn("min-w-0 flex-1 text-title font-semibold wrap-anywhere", classes.titleClassName)}
                >
                  {title}
                </h2>
              </header>
            )}
            <div
              className={cn(
                "min-h-0 flex-1",
                // A body with a look of its own may have its own way to scroll.
                standard && !classes.bodyClassName ? "scroll-body" : "overflow-y-auto",
                standard && "text-small text-secondary",
                standard && classes.bodyClassName && "px-6",
                // A long text ends above the buttons, not at them.
                standard && (footer ? "mb-4 pb-2" : "pb-6"),
                standard && (title ? "pt-1.5" : "pt-6"),
                classes.bodyClassName,
              )}
            >
              {children}
            </div>
            {footer && <footer className="flex shrink-0 flex-wrap justify-end gap-2 px-6 pb-6">{footer}</footer>}
            {closable && (
              <Button
                variant="ghost"
                size="toolbar-icon"
                className="absolute top-5 right-4"
                aria-label={closeLabel ?? t("close")}
                onClick={onClose}
              >
                {closeIcon ?? <X />}
              </Button>
            )}
          </DropdownPortalContainerProvider>
        </OverlayContent>
      </div>
    </div>,
    getOverlayRoot(),
  );
}
