import { canHoldFocus, focusableElements, takeFocus } from "#src/components/ui/overlay/focus.ts";

/** The rail, the page, and what stands beside or within it as a part of its own. */
export const PANES = "aside, main, [data-pane]";
export const paneOf = (element: Element | null): Element | null => element?.closest(PANES) ?? null;

/** Rows that lead somewhere or open something: places of a sidebar, chats, whatever a page lists. */
export const ROWS = "[data-row-stop],[data-conversation]";

const ownIn = (pane: Element, selector: string): Element[] =>
  [...pane.querySelectorAll(selector)].filter((element) => paneOf(element) === pane);

/** Where one chooses or writes in a part of the window. It comes before the buttons above it. */
export function homeOf(pane: Element): Element | undefined {
  const homes = ownIn(pane, "[data-focus-home]").map((part) =>
    part.querySelector((part as HTMLElement).dataset["focusHome"]!),
  );
  const rows = ownIn(pane, ROWS);
  const places = [rows.find((row) => row.matches("[aria-current='page']")), ...rows, ...homes];
  return places.find((place) => place && paneOf(place) === pane && canHoldFocus(place)) ?? undefined;
}

export const enterPane = (pane: Element): boolean =>
  takeFocus(homeOf(pane)) || focusableElements(pane).some((stop) => paneOf(stop) === pane && takeFocus(stop));
