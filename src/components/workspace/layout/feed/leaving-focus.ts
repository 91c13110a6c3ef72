/** A row that has the focus and goes from its place leaves the focus to its neighbour. */
export async function leavingFocus(change: () => Promise<unknown>): Promise<void> {
  const rows = [...document.querySelectorAll<HTMLElement>("[data-conversation]")];
  const at = rows.findIndex((row) => row.parentElement?.contains(document.activeElement));
  const keepFocus = () => {
    const { activeElement } = document;
    // A question that has been answered holds the focus until it has faded, and then gives it back to the row.
    const isLeft = activeElement === document.body || activeElement?.closest("[role=alertdialog][data-state=closed]");
    if (at < 0 || !isLeft || rows[at]?.isConnected) return;
    // The only one has no neighbour, but may stand elsewhere now.
    const next = rows[at + 1] ?? rows[at - 1] ?? document.querySelector<HTMLElement>("[data-conversation]");
    next?.focus({ preventScroll: true });
  };
  const changed = change();
  // Some changes show before the device has answered, which can take long.
  requestAnimationFrame(keepFocus);
  await changed;
  requestAnimationFrame(keepFocus);
}
