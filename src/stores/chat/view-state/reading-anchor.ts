/** Where the user was reading: a row and how far below the top of the view it stood. */
export type ChatReadingAnchor = {
  messageId: string;
  /** Another name of the row, which stays when its message gets its stored id. */
  stableId?: string;
  index: number;
  offset: number;
};

const ROW_ID = "chat-message-";
const SETTLED_PX = 2;
const WORTH_SCROLLING_PX = 0.5;

const rowsOf = (scroller: HTMLElement) => scroller.querySelectorAll<HTMLElement>("[data-chat-message-row]");

export function hasChatReadingViewport(scroller: HTMLElement): boolean {
  return scroller.isConnected && scroller.clientHeight > 0 && scroller.clientWidth > 0;
}

export function hasVisibleRowLayout(scroller: HTMLElement, row: HTMLElement): boolean {
  if (!hasChatReadingViewport(scroller) || !row.isConnected || !scroller.contains(row)) return false;
  const { width, height } = row.getBoundingClientRect();
  return width > 0 && height > 0 && row.checkVisibility({ opacityProperty: true, visibilityProperty: true });
}

export function isChatReadingRowVisible(scroller: HTMLElement, row: HTMLElement): boolean {
  const view = scroller.getBoundingClientRect();
  const box = row.getBoundingClientRect();
  const overlaps = box.top < view.bottom && box.bottom > view.top && box.left < view.right && box.right > view.left;
  return overlaps && hasVisibleRowLayout(scroller, row);
}

export function captureChatReadingAnchor(
  scroller: HTMLElement,
  messageIds: readonly string[],
): ChatReadingAnchor | null {
  if (!hasChatReadingViewport(scroller)) return null;
  for (const row of rowsOf(scroller)) {
    if (!row.id.startsWith(ROW_ID) || !isChatReadingRowVisible(scroller, row)) continue;
    const messageId = row.id.slice(ROW_ID.length);
    const index = messageIds.indexOf(messageId);
    if (index < 0) continue;
    const stableId = row.dataset["chatReadingId"];
    return { messageId, ...(stableId && { stableId }), index, offset: distanceFromTop(scroller, row) };
  }
  return null;
}

/**
 * Brings the row back to where it stood. "missing": it isn't drawn and has to be first. "waiting": the layout isn't
 * ready, ask again.
 */
export function restoreChatReadingAnchor(
  scroller: HTMLElement,
  anchor: ChatReadingAnchor,
): "restored" | "waiting" | "missing" {
  if (!hasChatReadingViewport(scroller)) return "waiting";
  const row = [...rowsOf(scroller)].find(
    ({ id, dataset }) =>
      id === ROW_ID + anchor.messageId ||
      (anchor.stableId !== undefined && dataset["chatReadingId"] === anchor.stableId),
  );
  if (!row) return "missing";
  if (!hasVisibleRowLayout(scroller, row)) return "waiting";

  const { scrollTop, scrollHeight, clientHeight } = scroller;
  const wanted = scrollTop + distanceFromTop(scroller, row) - anchor.offset;
  const target = Math.min(Math.max(wanted, 0), Math.max(scrollHeight - clientHeight, 0));
  if (Math.abs(target - scrollTop) > WORTH_SCROLLING_PX) scroller.scrollTop = target;
  const settled = Math.abs(distanceFromTop(scroller, row) - anchor.offset) <= SETTLED_PX;
  return settled && isChatReadingRowVisible(scroller, row) ? "restored" : "waiting";
}

function distanceFromTop(scroller: HTMLElement, row: HTMLElement): number {
  return row.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
}
