import { canHoldFocus, focusableElements, takeFocus } from "./focus.ts";

/** The rail, the page, and what stands beside or within it as a part of its own. */
export const PANES = "aside, main, [data-pane]";
export const paneOf = (element: Element | null): Element | null => element?.closest(PANES) ?? null;

/** Rows that lead somewhere or open something: places of a sidebar, chats, whatever a page lists. */
export const ROWS = "[data-row-stop],[data-conversation]";

/** A long list hides each row until it knows its height, and then it can hold the focus. */
const willHoldFocus = (place: Element): boolean =>
  canHoldFocus(place) || getComputedStyle(place).visibility === "hidden";

const ownIn = (part: Element, selector: string): Element[] =>
  [...part.querySelectorAll(selector)].filter((element) => paneOf(element) === paneOf(part));

/** Those that are drawn, also if they are hidden for the moment. */
export const rowsOf = (pane: Element): Element[] => ownIn(pane, ROWS).filter(willHoldFocus);

/**
 * Where one chooses or writes in a pane or a part of it. It comes before the buttons above it. If it can't take the focus
 * yet, it will in a moment.
 */
export function homeOf(part: Element): Element | undefined {
  const pane = paneOf(part);
  const marked = part.matches("[data-focus-home]")
    ? [part, ...ownIn(part, "[data-focus-home]")]
    : ownIn(part, "[data-focus-home]");
  const rows = ownIn(part, ROWS);
  const places = [
    ...rows.filter((row) => row.matches("[aria-current='page']")),
    ...rows,
    ...marked.flatMap((around) => [...around.querySelectorAll((around as HTMLElement).dataset["focusHome"]!)]),
  ];
  return places.find((place) => paneOf(place) === pane && willHoldFocus(place));
}

export const enterPane = (pane: Element): boolean =>
  takeFocus(homeOf(pane)) || focusableElements(pane).some((stop) => paneOf(stop) === pane && takeFocus(stop));
