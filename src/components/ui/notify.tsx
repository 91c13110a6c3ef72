import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert, X } from "lucide-react";
import type { CSSProperties, MouseEvent, ReactNode } from "react";
import { type ExternalToast, toast, Toaster } from "sonner";
import { useTranslation } from "#src/i18n/index.ts";
import { buttonVariants } from "./button.tsx";
import { showNoticesWith } from "#src/utils/notices.ts";
import { cn } from "./class-names.ts";
import { TOAST_Z } from "./overlay/layers.ts";

export const APP_TOAST_DURATION_MS = 4000;

export type NoticeId = string | number;

export type NoticeOptions = {
  /** A later notice with the same id takes the place of the earlier one. */
  id?: NoticeId | undefined;
  description?: ReactNode;
  /** In milliseconds; Infinity keeps the notice until it is closed. */
  duration?: number | undefined;
  position?: "top-center" | "top-right" | undefined;
  closeButton?: boolean | undefined;
  action?: { label: string; onClick: (event: MouseEvent<HTMLButtonElement>) => void } | undefined;
  onDismiss?: (() => void) | undefined;
  onAutoClose?: (() => void) | undefined;
};

/** What the device connection knows about a failure before the user is told. */
export type ErrorFeedback =
  | { kind: "original" }
  /** It belongs to a device or account that is no longer current: nothing is shown. */
  | { kind: "stale" }
  | { kind: "upgrade"; message: string; toastId: string };

let feedbackOn: (cause: unknown) => ErrorFeedback = () => ({ kind: "original" });

/** The page entry fills this in, so that the kit needs to know nothing about devices. */
export function explainErrorsWith(resolve: (cause: unknown) => ErrorFeedback): void {
  feedbackOn = resolve;
}

type Kind = "success" | "info" | "warning" | "error" | "loading" | "message";

function show(kind: Kind, text: ReactNode, options: NoticeOptions = {}): NoticeId {
  const { id, onDismiss, onAutoClose, duration = APP_TOAST_DURATION_MS } = options;
  // An update only overwrites what it names, so everything that an earlier notice may have had is named.
  const whole = {
    description: options.description,
    duration: kind === "loading" ? Infinity : duration,
    position: options.position,
    closeButton: options.closeButton ?? false,
    action: options.action,
    onDismiss: onDismiss && (() => onDismiss()),
    onAutoClose: onAutoClose && (() => onAutoClose()),
    ...(id !== undefined && { id }),
  } as ExternalToast;
  return toast[kind](text, whole);
}

/** Short notices above the page, each gone by itself after a few seconds. */
export const notify = {
  success: (text: ReactNode, options?: NoticeOptions) => show("success", text, options),
  info: (text: ReactNode, options?: NoticeOptions) => show("info", text, options),
  warning: (text: ReactNode, options?: NoticeOptions) => show("warning", text, options),
  loading: (text: ReactNode, options?: NoticeOptions) => show("loading", text, options),
  message: (text: ReactNode, options?: NoticeOptions) => show("message", text, options),
  /** With a `cause`, a failure that the device's own state explains is told in those words, or not at all. */
  error(text: ReactNode, { cause, ...options }: NoticeOptions & { cause?: unknown } = {}): NoticeId | undefined {
    const feedback = cause === undefined ? ({ kind: "original" } as const) : feedbackOn(cause);
    if (feedback.kind === "original") return show("error", text, options);
    const replaced = feedback.kind === "stale" || options.id !== feedback.toastId;
    if (options.id !== undefined && replaced) toast.dismiss(options.id);
    if (feedback.kind === "stale") return undefined;
    return show("error", feedback.message, {
      ...options,
      id: feedback.toastId,
      description: undefined,
      action: undefined,
    });
  },
  dismiss: (id: NoticeId): void => void toast.dismiss(id),
};
showNoticesWith(notify);

const icons = {
  success: <CircleCheck />,
  info: <Info />,
  warning: <TriangleAlert />,
  error: <CircleAlert />,
  loading: <LoaderCircle className="motion-turn" />,
  close: <X />,
};

/** Draws the notices; one instance serves the whole page. */
export function AppToaster() {
  const { t } = useTranslation();
  return (
    <Toaster
      position="top-center"
      visibleToasts={3}
      expand
      gap={12}
      icons={icons}
      containerAriaLabel={t("status.notices")}
      style={{ zIndex: TOAST_Z, fontFamily: "inherit", "--width": "22.5rem" } as CSSProperties}
      toastOptions={{
        unstyled: true,
        closeButtonAriaLabel: t("close"),
        classNames: {
          toast: cn(
            "pointer-events-auto flex w-full items-start gap-3 rounded-composer bg-surface px-4 py-3 text-footnote shadow-float dark:bg-elevated",
            "data-[x-position=center]:left-1/2 data-[x-position=center]:w-max data-[x-position=center]:max-w-[min(22.5rem,100vw-2rem)] data-[x-position=center]:-translate-x-1/2",
          ),
          icon: "relative mt-0.5 size-4 shrink-0 text-rest dark:text-secondary",
          content: "min-w-0 flex-1 wrap-anywhere",
          title: "font-semibold text-primary",
          description: "text-secondary!",
          actionButton:
            "-my-1.5 -mr-1 h-8 shrink-0 cursor-pointer self-center rounded-control bg-primary px-3 text-caption font-semibold text-elevated",
          cancelButton:
            "-my-1.5 h-8 shrink-0 cursor-pointer self-center rounded-control bg-fill-hover px-3 text-caption font-semibold",
          closeButton: buttonVariants({
            variant: "ghost",
            size: "toolbar-icon",
            className: "order-last -my-1.5 -mr-2",
          }),
        },
      }}
    />
  );
}
