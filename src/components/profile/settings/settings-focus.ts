import { FOCUSABLE_SELECTOR, focusableElements, takeFocus } from "#src/components/ui/overlay/focus.ts";

/** Finds a control again after its page was drawn anew. */
export type SettingsFocusBookmark = {
  /** Its place among the focus stops. */
  index: number;
  id: string | undefined;
  ariaLabel: string | null;
  role: string | null;
  tagName: string;
  text: string;
};

const describe = (element: Element) => ({
  ariaLabel: element.getAttribute("aria-label"),
  role: element.getAttribute("role"),
  tagName: element.tagName,
  text: (element.textContent ?? "").replaceAll(/\s+/g, " ").trim(),
});

export function captureSettingsFocus(
  container: Element | null,
  target: EventTarget | null,
): SettingsFocusBookmark | undefined {
  const element = target instanceof Element ? target.closest(FOCUSABLE_SELECTOR) : null;
  if (!container || !element) return undefined;
  const index = focusableElements(container).findIndex((stop) => stop === element);
  return index < 0 ? undefined : { index, id: element.id || undefined, ...describe(element) };
}

/** Answers whether the control, or what took its place, has the focus now. */
export function restoreSettingsFocus(container: Element | null, bookmark: SettingsFocusBookmark | undefined): boolean {
  if (!container || !bookmark) return false;
  const stops = focusableElements(container);
  const { index, id, ...looks } = bookmark;
  const isAlike = (stop: Element) => {
    const now = describe(stop);
    return (Object.keys(looks) as (keyof typeof looks)[]).every((name) => now[name] === looks[name]);
  };
  const found = (id && stops.find((stop) => stop.id === id)) || stops.find(isAlike) || stops[index];
  return takeFocus(found);
}
