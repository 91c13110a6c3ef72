import { type ReactNode, useId, useRef } from "react";
import { createPortal } from "react-dom";
import { cn } from "./class-names.ts";
import { DropdownFocusScopeProvider } from "./menu/portal-container.tsx";
import { hasPortalledOverlayAbove } from "./overlay/focus.ts";
import { OVERLAY_LAYER_BANDS } from "./overlay/layers.ts";
import { OverlayContent } from "./overlay/overlay-content.tsx";
import { getOverlayRoot } from "./overlay/overlay-root.ts";
import { useDialogLayer } from "./overlay/use-dialog-layer.ts";
import { useLastZIndex, useOverlayZIndex } from "./overlay/use-overlay-z-index.ts";

type PersistentDrawerProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  label: string;
  description?: string | undefined;
  /** The focus region that menus opened inside it belong to. */
  focusScopeId?: string | undefined;
  children?: ReactNode;
};

/** A drawer whose content lives on while it is closed: scroll places, drafts and open files stay as they were. */
export function PersistentDrawer({
  open,
  onOpenChange,
  label,
  description,
  focusScopeId,
  children,
}: PersistentDrawerProps) {
  const panel = useRef<HTMLDivElement>(null);
  const descriptionId = useId();
  const z = useOverlayZIndex(open, undefined, "drawer");
  const zIndex = useLastZIndex(z) ?? OVERLAY_LAYER_BANDS.drawer.start;
  const close = () => onOpenChange(false);
  useDialogLayer(panel, {
    open,
    z,
    onClose() {
      if (panel.current && !hasPortalledOverlayAbove(panel.current)) close();
    },
  });
  // Visible at once when it opens, or it couldn't take the focus; hidden only when it has gone.
  const moving = cn(
    "duration-(--motion-expand)",
    open ? "transition-[translate,opacity]" : "transition-[translate,opacity,visibility]",
  );
  return createPortal(
    <>
      <div
        aria-hidden
        className={cn("scrim fixed inset-0", moving, !open && "invisible opacity-0")}
        style={{ zIndex }}
        onClick={close}
      />
      <div
        ref={panel}
        role="dialog"
        aria-modal
        aria-label={label}
        aria-describedby={description && descriptionId}
        tabIndex={-1}
        inert={!open}
        data-state={open ? "open" : "closed"}
        className={cn(
          "fixed top-(--detached-chat-content-top,0px) right-0 bottom-0 flex w-3/4 flex-col rounded-l-composer bg-elevated shadow-float outline-none sm:max-w-96",
          moving,
          !open && "invisible translate-x-full",
        )}
        style={{ zIndex }}
      >
        {description && (
          <p id={descriptionId} className="sr-only">
            {description}
          </p>
        )}
        <OverlayContent open={open} z={z} still={false}>
          <DropdownFocusScopeProvider value={focusScopeId}>{children}</DropdownFocusScopeProvider>
        </OverlayContent>
      </div>
    </>,
    getOverlayRoot(),
  );
}
