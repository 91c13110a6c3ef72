const TOP = "--detached-chat-content-top";

/** Publishes where a detached chat's content begins, for the drawer that is drawn outside of it. */
export function syncDetachedChatContentInset(element: Element | null): (() => void) | undefined {
  if (!element) return undefined;
  const { style } = document.documentElement;
  const publish = () => style.setProperty(TOP, `${element.getBoundingClientRect().top}px`);
  const sizes = new ResizeObserver(publish);
  publish();
  sizes.observe(element);
  window.addEventListener("resize", publish);
  return () => {
    sizes.disconnect();
    window.removeEventListener("resize", publish);
    style.removeProperty(TOP);
  };
}
