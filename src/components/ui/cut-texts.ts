/** Has a way of its own to be read. */
const TOLD = "[title], [data-conversation]";

/** Names that don't fit their line can be read whole by whoever rests on them. The result ends that. */
export function tellCutTexts(): () => void {
  let told: Element | null = null;
  const forget = () => {
    told?.removeAttribute("title");
    told = null;
  };
  const over = ({ target }: Event) => {
    const words = target instanceof Element ? target.closest(".truncate") : null;
    if (words === told) return;
    forget();
    if (!words || words.scrollWidth <= words.clientWidth || words.closest(TOLD)) return;
    words.setAttribute("title", words.textContent);
    told = words;
  };
  document.addEventListener("pointerover", over);
  return () => {
    document.removeEventListener("pointerover", over);
    forget();
  };
}
