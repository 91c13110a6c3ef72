import { cssTime } from "#src/utils/css-time.ts";

/** Lets the composer slide to its new place from where it was, while the conversation appears above it. */
export function slideFrom(element: HTMLElement, top: number): void {
  const style = getComputedStyle(element);
  const small = cssTime(style.getPropertyValue("--motion-small"));
  element.previousElementSibling?.animate([{ opacity: 0 }, { opacity: 1 }], small);
  element.animate([{ translate: `0 ${top - element.getBoundingClientRect().top}px` }, { translate: "0 0" }], {
    duration: cssTime(style.getPropertyValue("--motion-expand")),
    easing: style.getPropertyValue("--motion-ease-expand"),
  });
}
