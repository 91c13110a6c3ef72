type Key = { key: string; shiftKey: boolean; ctrlKey: boolean; metaKey: boolean; altKey: boolean };

const LINE = 40;
/** Of the height in view, so that a line or two stay. */
const PAGE = 0.9;

/** Scrolls what scrolls in the part of the page, and gives it the keyboard. False for other keys, and where nothing does. */
export function scrollByKey(event: Key, part: HTMLElement): boolean {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
  // A sheet knows by itself where each key leads.
  const sheet = part.querySelector("[role=grid]");
  if (sheet)
    return !sheet.dispatchEvent(
      new KeyboardEvent("keydown", { key, shiftKey, ctrlKey, metaKey, altKey, bubbles: true, cancelable: true }),
    );
  if (ctrlKey || metaKey || altKey) return false;
  // A text document stands in a frame. Into others nobody can look.
  const frames = [...part.querySelectorAll("iframe")].flatMap(({ contentDocument }) => contentDocument ?? []);
  const scroller = [part, ...frames]
    .flatMap((one: ParentNode) => [...one.querySelectorAll<HTMLElement>("[tabindex='0']")])
    .find(({ scrollHeight, clientHeight }) => scrollHeight > clientHeight + 1);
  if (!scroller) return false;
  const page = scroller.clientHeight * PAGE;
  const ways: Partial<Record<string, number>> = {
    PageDown: page,
    PageUp: -page,
    " ": shiftKey ? -page : page,
    ArrowDown: LINE,
    ArrowUp: -LINE,
    End: scroller.scrollHeight,
    Home: -scroller.scrollHeight,
  };
  const way = ways[key];
  if (way === undefined) return false;
  scroller.focus({ preventScroll: true });
  scroller.scrollBy({ top: way, behavior: "instant" });
  return true;
}
