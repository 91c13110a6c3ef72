import { type MouseEvent, type ReactNode, useEffect, useState } from "react";
import type { ExternalToast } from "sonner";
import { showNoticesWith } from "#src/utils/notices.ts";
import type { Kind } from "./notice-list.tsx";

export const APP_TOAST_DURATION_MS = 4000;

export type NoticeId = string | number;

export type NoticeOptions = {
  /** A later notice with the same id takes the place of the earlier one. */
  id?: NoticeId | undefined;
  description?: ReactNode;
  /** In place of the sign for its kind. */
  icon?: ReactNode;
  /** In milliseconds; Infinity keeps the notice until it is closed. */
  duration?: number | undefined;
  /** The same text in the language of the moment, for a notice that stays. */
  says?: (() => string) | undefined;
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

type Drawing = typeof import("./notice-list.tsx");

let drawing: Drawing | undefined;
const { promise: drawingLoaded, resolve: drawWith } = Promise.withResolvers<Drawing>();

/** Pages call this once their first screen stands: a notice about a lost network can't load anything any more. */
export async function loadNotices(): Promise<void> {
  drawing ??= await import("./notice-list.tsx");
  drawWith(drawing);
}

/** Notices that are raised before they can be drawn wait, in their order. */
function draw(change: (drawing: Drawing) => void): void {
  if (drawing) return change(drawing);
  void drawingLoaded.then(change);
  loadNotices().catch((error: unknown) => console.warn("[notices] can't be drawn yet", error));
}

let lastId = 0;

function show(kind: Kind, text: ReactNode, options: NoticeOptions = {}): NoticeId {
  const { onDismiss, onAutoClose, duration = APP_TOAST_DURATION_MS } = options;
  const id = options.id ?? (isOnlyText(kind, text, options) ? text : `notice-${++lastId}`);
  // An update only overwrites what it names, so everything that an earlier notice may have had is named.
  const whole = {
    description: options.description,
    icon: options.icon,
    duration: kind === "loading" ? Infinity : duration,
    position: options.position,
    // What doesn't go by itself would else lie over the page for ever.
    closeButton: options.closeButton ?? (duration === Infinity && kind !== "loading"),
    action: options.action,
    onDismiss: onDismiss && (() => onDismiss()),
    onAutoClose: onAutoClose && (() => onAutoClose()),
    id,
  } as ExternalToast & { id: NoticeId };
  draw(({ raise }) => raise(kind, options.says ?? text, whole));
  return id;
}

/** Said once more, it takes the place of what it repeats. */
const isOnlyText = (kind: Kind, text: ReactNode, options: NoticeOptions): text is string =>
  typeof text === "string" && kind !== "loading" && !options.action && !options.onDismiss && !options.onAutoClose;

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
    if (options.id !== undefined && replaced) notify.dismiss(options.id);
    if (feedback.kind === "stale") return undefined;
    return show("error", feedback.message, {
      ...options,
      id: feedback.toastId,
      says: undefined,
      description: undefined,
      action: undefined,
    });
  },
  dismiss: (id: NoticeId): void => draw(({ toast }) => toast.dismiss(id)),
};
showNoticesWith(notify);

/** Draws the notices; one instance serves the whole page. */
export function AppToaster() {
  const [NoticeList, setNoticeList] = useState(() => drawing?.NoticeList);
  useEffect(() => void drawingLoaded.then((loaded) => setNoticeList(() => loaded.NoticeList)), []);
  return NoticeList && <NoticeList />;
}
