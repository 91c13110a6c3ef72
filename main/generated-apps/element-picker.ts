/** Lets the user point at something in an app's page. It travels as text, so it uses only what the page's world has. */

type Rect = { left: number; top: number; width: number; height: number };
type Element = {
  tagName: string;
  innerText?: string;
  value?: unknown;
  alt?: string;
  style: Record<string, string>;
  getAttribute(name: string): string | null;
  getBoundingClientRect(): Rect;
  append(...added: Element[]): void;
  remove(): void;
};
type Happening = { target: Element; key?: string; preventDefault(): void; stopImmediatePropagation(): void };
type Listener = (event: Happening) => void;
type Page = {
  document: { createElement(tag: string): Element; documentElement: Element; activeElement: Element | null };
  parent: { postMessage(message: unknown, to: string): void };
  addEventListener(name: string, listener: Listener, capture: boolean): void;
  removeEventListener(name: string, listener: Listener, capture: boolean): void;
};

function picker(page: Page, isOn: boolean): void {
  const name = Symbol.for("morvane.picker");
  const held = page as unknown as Record<symbol, (() => void) | undefined>;
  held[name]?.();
  if (!isOn) return;
  const { document } = page;
  const mark = document.createElement("div");
  Object.assign(mark.style, {
    position: "fixed",
    pointerEvents: "none",
    zIndex: "2147483647",
    outline: "2px solid #17617a",
    background: "rgb(23 97 122 / 0.12)",
    borderRadius: "4px",
    display: "none",
  });
  document.documentElement.append(mark);
  const show = (element: Element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    Object.assign(mark.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${width}px`,
      height: `${height}px`,
      display: "block",
    });
  };
  const listeners: Record<string, Listener> = {};
  const end = () => {
    for (const [event, listener] of Object.entries(listeners)) page.removeEventListener(event, listener, true);
    mark.remove();
    delete held[name];
  };
  const tell = (element?: Element) => {
    end();
    const words = element && (element.innerText ?? element.getAttribute("aria-label") ?? element.alt ?? "");
    const text = (words ?? "").replace(/\s+/g, " ").trim().slice(0, 512).toWellFormed();
    const picked = element && { tag: element.tagName.toLowerCase().slice(0, 32), text };
    page.parent.postMessage({ type: "morvane:picked", picked }, "*");
  };
  const stop = (event: Happening) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  Object.assign(listeners, {
    pointermove: ({ target }: Happening) => show(target),
    focusin: ({ target }: Happening) => show(target),
    pointerdown: stop,
    pointerup: stop,
    mousedown: stop,
    mouseup: stop,
    click: (event: Happening) => {
      stop(event);
      tell(event.target);
    },
    keydown: (event: Happening) => {
      if (event.key !== "Escape" && event.key !== "Enter") return;
      stop(event);
      tell(event.key === "Enter" ? (document.activeElement ?? undefined) : undefined);
    },
  });
  for (const [event, listener] of Object.entries(listeners)) page.addEventListener(event, listener, true);
  held[name] = end;
}

export const pickerScript = (isOn: boolean): string => `(${picker.toString()})(window, ${isOn})`;
