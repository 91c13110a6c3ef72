import { Info, TriangleAlert } from "lucide-react";
import * as Primitive from "radix-ui/alert-dialog";
import { type ComponentProps, createContext, useContext, useEffect, useEffectEvent, useRef, useState } from "react";
import { isComposing } from "#src/utils/composing.ts";
import { AGREEING_LOOK, useAgreeing } from "./agreeing/use-agreeing.ts";
import { buttonVariants } from "./button.tsx";
import { cn } from "./class-names.ts";
import {
  focusableInsideHostDialog,
  focusFirstInside,
  lastFocusOutsideTransientOverlays,
  shownPage,
  takeFocus,
} from "./overlay/focus.ts";
import { focusBeside, placeOf } from "./overlay/keep-focus.ts";
import { CONFIRM_DIALOG_Z } from "./overlay/layers.ts";
import { getOverlayRoot } from "./overlay/overlay-root.ts";
import { useOverlayZIndex } from "./overlay/use-overlay-z-index.ts";

const OpenContext = createContext(false);

type AlertDialogProps = ComponentProps<typeof Primitive.Root>;

/** A question that has to be answered before anything else. For a plain yes or no, `useConfirm` asks it for you. */
export function AlertDialog({ open, defaultOpen = false, onOpenChange, ...props }: AlertDialogProps) {
  const [own, setOwn] = useState(defaultOpen);
  const isOpen = open ?? own;
  useOverlayZIndex(isOpen, CONFIRM_DIALOG_Z + 1);
  return (
    <OpenContext value={isOpen}>
      <Primitive.Root
        open={isOpen}
        onOpenChange={(next) => {
          setOwn(next);
          onOpenChange?.(next);
        }}
        {...props}
      />
    </OpenContext>
  );
}

type AlertDialogContentProps = ComponentProps<typeof Primitive.Content> & {
  appearance?: "legacy" | "standard";
  overlayClassName?: string | undefined;
};

export function AlertDialogContent({
  appearance = "legacy",
  overlayClassName,
  onOpenAutoFocus,
  onCloseAutoFocus,
  className,
  style,
  ...props
}: AlertDialogContentProps) {
  const before = useRef<{ content: HTMLElement; target: Element | null | undefined; place: Range; page: string }>(null);
  const isOpen = useContext(OpenContext);
  const enter = (event: Event, content: HTMLElement) => {
    const focused = document.activeElement;
    // A menu that led here goes with its choice.
    const isPassing = focused === document.body || focused?.closest("[data-dropdown-popup]");
    const target = isPassing || content.contains(focused) ? lastFocusOutsideTransientOverlays() : focused;
    before.current = { content, target, place: placeOf(target), page: shownPage() };
    onOpenAutoFocus?.(event);
    if (event.defaultPrevented) return;
    event.preventDefault();
    // The keys of a question never go to the page below it.
    if (!takeFocus(content.querySelector("[data-alert-dialog-cancel]")) && !focusFirstInside(content))
      takeFocus(content);
  };
  const follow = useEffectEvent((isOpen: boolean) => {
    if (!before.current) return;
    const { content, target } = before.current;
    const holder = document.activeElement;
    const isInside = holder === document.body || content.contains(holder);
    // While it fades out, keys belong to the page already.
    if (!isOpen && isInside && !onCloseAutoFocus) takeFocus(target);
    if (!isOpen || content.contains(holder)) return;
    // It was opened again by then.
    enter(new Event("enter-again", { cancelable: true }), content);
  });
  useEffect(() => follow(isOpen), [isOpen]);
  return (
    <Primitive.Portal container={getOverlayRoot()}>
      <Primitive.Overlay
        className={cn("motion-fade scrim fixed inset-0", overlayClassName)}
        style={{ zIndex: CONFIRM_DIALOG_Z }}
        // The second press of a double click lands here, and would take the focus from the answers.
        onMouseDown={(event) => event.preventDefault()}
      />
      <Primitive.Content
        data-appearance={appearance}
        className={cn(
          "motion-pop fixed inset-0 m-auto flex h-fit max-h-[85vh] w-[calc(100vw-2rem)] flex-col gap-5 overflow-y-auto rounded-dialog bg-elevated p-6 shadow-float outline-none",
          appearance === "standard" ? "max-w-[360px]" : "max-w-96",
          className,
        )}
        style={{ zIndex: CONFIRM_DIALOG_Z + 1, ...style }}
        onEscapeKeyDown={(event) => {
          if (isComposing(event)) event.preventDefault();
        }}
        onOpenAutoFocus={(event) => enter(event, event.currentTarget as HTMLElement)}
        onCloseAutoFocus={(event) => {
          const content = event.currentTarget as HTMLElement;
          onCloseAutoFocus?.(event);
          if (event.defaultPrevented) return;
          const { target, place, page } = before.current ?? {};
          before.current = null;
          const isTaken = () => document.activeElement !== document.body && !content.contains(document.activeElement);
          // The answer may have removed what asked, as a row of a list.
          if (!isTaken() && !target?.isConnected && place && page === shownPage()) focusBeside(place);
          // What followed from the answer, as another dialog, has the focus already.
          if (isTaken()) return event.preventDefault();
          const begin = document.querySelector("[data-route-focus-anchor]");
          const next = target?.isConnected ? target : (focusableInsideHostDialog(content) ?? begin);
          if (takeFocus(next)) event.preventDefault();
        }}
        {...props}
      />
    </Primitive.Portal>
  );
}

/** The mark, the question and what it means, all on one left edge. */
export const AlertDialogHeader = ({ className, ...props }: ComponentProps<"div">) => (
  <div className={cn("grid gap-x-3 gap-y-1.5 has-data-status:grid-cols-[auto_minmax(0,1fr)]", className)} {...props} />
);

export const AlertDialogBody = ({ className, ...props }: ComponentProps<"div">) => (
  <div className={cn("text-small text-secondary", className)} {...props} />
);

export function AlertDialogStatus({ status, className }: { status: "warning" | "info"; className?: string }) {
  const Icon = status === "warning" ? TriangleAlert : Info;
  return (
    <Icon
      aria-hidden
      data-status={status}
      className={cn("row-span-2 mt-0.5 size-5", status === "warning" ? "text-warning" : "text-info", className)}
    />
  );
}

export const AlertDialogTitle = ({ className, ...props }: ComponentProps<typeof Primitive.Title>) => (
  <Primitive.Title className={cn("text-title font-semibold wrap-anywhere", className)} {...props} />
);

export const AlertDialogDescription = ({ className, ...props }: ComponentProps<typeof Primitive.Description>) => (
  <Primitive.Description className={cn("text-small text-secondary wrap-anywhere", className)} {...props} />
);

type FooterProps = ComponentProps<"div"> & {
  /** "stacked" gives each button a line of its own. */
  layout?: "row" | "stacked";
};

export const AlertDialogFooter = ({ layout = "row", className, ...props }: FooterProps) => (
  <div
    className={cn(
      "flex gap-2",
      layout === "stacked" ? "flex-col-reverse [&>*]:w-full" : "flex-wrap justify-end",
      className,
    )}
    {...props}
  />
);

type ActionProps = Omit<ComponentProps<typeof Primitive.Action>, "ref"> & {
  tone?: "default" | "danger";
  /** What it agrees to, where that can change while the dialog is open. */
  question?: string;
};

/** Closes the dialog unless its click handler prevents the default. */
export function AlertDialogAction({ tone = "default", question = "", onClick, className, ...props }: ActionProps) {
  const variant = tone === "danger" ? "destructive" : "default";
  return (
    <Primitive.Action
      className={buttonVariants({ variant, size: "dialog", className: cn(AGREEING_LOOK, className) })}
      {...props}
      {...useAgreeing(question, onClick)}
    />
  );
}

export const AlertDialogCancel = ({ className, ...props }: ComponentProps<typeof Primitive.Cancel>) => (
  <Primitive.Cancel
    data-alert-dialog-cancel=""
    className={buttonVariants({ variant: "outline", size: "dialog", className })}
    {...props}
  />
);
