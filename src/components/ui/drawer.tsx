import * as Slot from "radix-ui/slot";
import {
  type ComponentProps,
  type ComponentPropsWithoutRef,
  createContext,
  type CSSProperties,
  type ReactNode,
  useContext,
  useId,
  useRef,
} from "react";
import { createPortal } from "react-dom";
import { cn } from "./class-names.ts";
import { OVERLAY_LAYER_BANDS } from "./overlay/layers.ts";
import { OverlayContent } from "./overlay/overlay-content.tsx";
import { getOverlayRoot } from "./overlay/overlay-root.ts";
import { type DialogLayerOptions, useDialogLayer } from "./overlay/use-dialog-layer.ts";
import { useDragAway } from "./overlay/use-drag-away.ts";
import { useOverlayZIndex } from "./overlay/use-overlay-z-index.ts";
import { usePresence } from "./overlay/use-presence.ts";

type Direction = "top" | "bottom" | "left" | "right";

/** The longest that a closed drawer keeps its layer while it slides away. */
const DRAWER_TRANSITION_MS = 500;

type DrawerState = {
  open: boolean;
  /** True while the drawer is open or still on its way out. */
  layerOpen: boolean;
  direction: Direction;
  setOpen: (open: boolean) => void;
  onSlid: () => void;
  titleId: string;
  descriptionId: string;
};

const DrawerContext = createContext<DrawerState | null>(null);

function useDrawer(): DrawerState {
  const drawer = useContext(DrawerContext);
  if (!drawer) throw new Error("The parts of a drawer stand inside Drawer");
  return drawer;
}

type DrawerProps = {
  open: boolean;
  onOpenChange?: ((open: boolean) => void) | undefined;
  /** Called when the drawer has come in or gone. */
  onAnimationEnd?: ((open: boolean) => void) | undefined;
  direction?: Direction;
  children?: ReactNode;
};

/** A panel that comes from the edge its content belongs to. */
export function Drawer({ open, onOpenChange, onAnimationEnd, direction = "bottom", children }: DrawerProps) {
  const { present: layerOpen, end } = usePresence(open, DRAWER_TRANSITION_MS);
  const id = useId();
  const state: DrawerState = {
    open,
    layerOpen,
    direction,
    setOpen: (next) => onOpenChange?.(next),
    onSlid() {
      if (!open) end();
      onAnimationEnd?.(open);
    },
    titleId: `${id}-title`,
    descriptionId: `${id}-description`,
  };
  return <DrawerContext value={state}>{children}</DrawerContext>;
}

export function DrawerClose({ asChild = false, onClick, ...props }: ComponentProps<"button"> & { asChild?: boolean }) {
  const { setOpen } = useDrawer();
  const Part = asChild ? Slot.Root : "button";
  return (
    <Part
      {...(!asChild && { type: "button" })}
      onClick={(event: Parameters<NonNullable<typeof onClick>>[0]) => {
        onClick?.(event);
        if (!event.defaultPrevented) setOpen(false);
      }}
      {...props}
    />
  );
}

export const DrawerPortal = ({ children }: { children: ReactNode }) => createPortal(children, getOverlayRoot());

export function DrawerOverlay({ className, ...props }: ComponentProps<"div">) {
  const { open, setOpen } = useDrawer();
  return (
    <div
      aria-hidden
      data-state={open ? "open" : "closed"}
      className={cn("motion-fade scrim fixed inset-0", !open && "pointer-events-none", className)}
      onClick={() => setOpen(false)}
      {...props}
    />
  );
}

/** Where each panel stands, and which way it comes in. */
const sides: Record<Direction, { className: string; from: string }> = {
  top: { className: "inset-x-0 top-0 max-h-[80vh] rounded-b-composer", from: "0 -100%" },
  bottom: { className: "inset-x-0 bottom-0 max-h-[80vh] rounded-t-composer", from: "0 100%" },
  left: { className: "inset-y-0 left-0 w-3/4 rounded-r-composer sm:max-w-96", from: "-100% 0" },
  right: { className: "inset-y-0 right-0 w-3/4 rounded-l-composer sm:max-w-96", from: "100% 0" },
};

type DrawerContentProps = ComponentPropsWithoutRef<"div"> &
  Pick<DialogLayerOptions, "onOpenAutoFocus" | "onCloseAutoFocus">;

export function DrawerContent({
  onOpenAutoFocus,
  onCloseAutoFocus,
  className,
  style,
  children,
  ...props
}: DrawerContentProps) {
  const { open, layerOpen, direction, setOpen, onSlid, titleId, descriptionId } = useDrawer();
  const panel = useRef<HTMLDivElement>(null);
  const z = useOverlayZIndex(layerOpen, undefined, "drawer");
  const close = () => setOpen(false);
  useDialogLayer(panel, { open, z, onClose: close, onOpenAutoFocus, onCloseAutoFocus });
  const isSide = direction === "left" || direction === "right";
  const drag = useDragAway(panel, direction, close);
  if (!layerOpen) return null;
  const zIndex = z ?? OVERLAY_LAYER_BANDS.drawer.start;
  const grip = (
    <div className="flex shrink-0 cursor-grab touch-none justify-center py-2.5" {...drag}>
      <div className="h-1 w-[100px] rounded-full bg-fill-active" />
    </div>
  );
  return (
    <DrawerPortal>
      <DrawerOverlay style={{ zIndex }} />
      <div
        {...props}
        {...(isSide && drag)}
        ref={panel}
        role="dialog"
        aria-modal
        aria-labelledby={titleId}
        aria-describedby={descriptionId}
        tabIndex={-1}
        inert={!open}
        data-state={open ? "open" : "closed"}
        className={cn(
          "motion-slide fixed flex flex-col bg-elevated shadow-float outline-none",
          sides[direction].className,
          isSide && "pulled-sideways",
          className,
        )}
        style={{ "--from": sides[direction].from, zIndex, ...style } as CSSProperties}
        onAnimationEnd={(event) => event.target === event.currentTarget && onSlid()}
      >
        <OverlayContent open={layerOpen} z={z} still={!open}>
          {direction === "bottom" && grip}
          {children}
          {direction === "top" && grip}
        </OverlayContent>
      </div>
    </DrawerPortal>
  );
}

export function DrawerHeader({ className, ...props }: ComponentProps<"div">) {
  const { direction } = useDrawer();
  const upright = direction === "top" || direction === "bottom";
  return (
    <div
      className={cn("flex shrink-0 flex-col gap-0.5 px-5 py-4", upright && "text-center md:text-left", className)}
      {...props}
    />
  );
}

export const DrawerTitle = ({ className, ...props }: ComponentProps<"h2">) => (
  // oxlint-disable-next-line jsx-a11y/heading-has-content -- it comes with the properties
  <h2 id={useDrawer().titleId} className={cn("text-small font-semibold wrap-anywhere", className)} {...props} />
);

export const DrawerDescription = ({ className, ...props }: ComponentProps<"p">) => (
  <p id={useDrawer().descriptionId} className={cn("text-footnote text-secondary", className)} {...props} />
);
