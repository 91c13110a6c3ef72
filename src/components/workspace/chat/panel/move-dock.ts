/** Lets an element slide to its new place from where it was. */
export function slideFrom(element: HTMLElement, top: number): void {
  const style = getComputedStyle(element);
  element.animate([{ translate: `0 ${top - element.getBoundingClientRect().top}px` }, { translate: "0 0" }], {
    duration: Number.parseFloat(style.getPropertyValue("--motion-expand")),
    easing: style.getPropertyValue("--motion-ease-expand"),
  });
}
