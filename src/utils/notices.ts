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

/** What waits in the rail under the name of a notice, which a later one answers. The rail's part of the page fills it in. */
export const waitingRow = { forget: (_id: string): void => {} };

/** Shows a notice, and leaves the row that it may have. */
export function showNotice(kind: keyof Kinds, text: string | (() => string), notice?: Notice): void {
  if (typeof text === "string") shown?.[kind]?.(text, notice);
  else shown?.[kind]?.(text(), { ...notice, says: text });
}

/** A text that stays is given as a function, so that it follows when the language changes. */
export function tellUser(kind: keyof Kinds, text: string | (() => string), notice?: Notice): void {
  if (notice?.id) waitingRow.forget(notice.id);
  showNotice(kind, text, notice);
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
  waitingRow.forget(id);
  shown?.dismiss?.(id);
}
