import { hasRail, letWait, type Waiting, waitsNoMore } from "./waiting.ts";

/** What a notice may say besides its text. */
export type Notice = {
  /** A later notice with the same id takes the place of the earlier one. */
  id?: string;
  duration?: number;
  /** What it says, in the language of the moment. */
  says?: () => string;
  closeButton?: boolean;
  /** A device's failure may explain itself better than the text. */
  cause?: unknown;
  action?: { label: string; onClick: () => void };
  onDismiss?: () => void;
  onAutoClose?: () => void;
};
type Tell = (text: string, notice?: Notice) => unknown;
type Kinds = Record<"info" | "warning" | "error", Tell> & { success?: Tell };
type Notices = Kinds & { dismiss?: (id: string) => void };

let shown: Notices | undefined;

/** The kit fills this in, so that what ranks below the interface can tell the user something. The result takes it back. */
export function showNoticesWith(notices: Notices): () => void {
  const before = shown;
  shown = notices;
  return () => (shown = before);
}

function show(kind: keyof Kinds, text: string | (() => string), notice?: Notice): void {
  if (typeof text === "string") shown?.[kind]?.(text, notice);
  else shown?.[kind]?.(text(), { ...notice, says: text });
}

/** A text that stays is given as a function, so that it follows when the language changes. */
export function tellUser(kind: keyof Kinds, text: string | (() => string), notice?: Notice): void {
  if (notice?.id) waitsNoMore(notice.id);
  show(kind, text, notice);
}

type WaitingNotice = Omit<Notice, "duration" | "says" | "closeButton" | "cause"> & {
  id: string;
  kind?: Waiting["kind"];
  /** The same in a few words, for the rail. */
  row?: () => string;
};

/** Long enough to read it and to decide. */
const ASKED_FOR_MS = 15_000;

/**
 * Tells of what waits for the user, for a notice's usual time. It stays as a row in the rail, which brings the notice back,
 * until the user has used its button or closed it; without a button, until it was read. A window without a rail keeps the
 * notice.
 */
export function tellWaiting(
  sign: keyof Kinds,
  says: () => string,
  { kind = "trouble", row = says, ...notice }: WaitingNotice,
): void {
  const { id, action, onDismiss } = notice;
  if (!hasRail()) return tellUser(sign, says, { ...notice, duration: Infinity, closeButton: true });
  const answered =
    (then?: () => void): (() => void) =>
    () => {
      waitsNoMore(id);
      then?.();
    };
  const tell = (duration?: number) =>
    show(sign, says, {
      ...notice,
      ...(duration && { duration }),
      ...(action && { action: lastingAction(() => action.label, answered(action.onClick)) }),
      closeButton: true,
      onDismiss: answered(onDismiss),
    });
  letWait({
    id,
    kind,
    says: row,
    onChoose: () => {
      if (!action) waitsNoMore(id);
      tell(ASKED_FOR_MS);
    },
  });
  tell();
}

/** The button of a notice that stays. Its label follows the language, too. */
export const lastingAction = (label: () => string, onClick: () => void): NonNullable<Notice["action"]> => ({
  get label() {
    return label();
  },
  onClick,
});

/** What it says is no longer so. */
export function takeBackNotice(id: string): void {
  waitsNoMore(id);
  shown?.dismiss?.(id);
}
