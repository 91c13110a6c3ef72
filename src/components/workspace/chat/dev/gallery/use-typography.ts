import { useLayoutEffect, useRef, useState } from "react";

export type TypeRow = Record<"key" | "font" | "size" | "weight" | "lineHeight" | "ratio" | "before" | "after", string>;
type Measured = { width: number; rows: TypeRow[] };

const probes = {
  "Heading 1": "h1",
  "Heading 2": "h2",
  "Heading 3": "h3",
  Paragraph: "p",
  List: "ul, ol",
  "List item": "li",
  Quote: "blockquote",
  Code: "pre",
  "Code in a line": "p code, li code",
  Link: "a",
  Table: "table",
  Cell: "td",
};

export function ratioOf(size: string, lineHeight: string): string {
  const [height, letters] = [Number.parseFloat(lineHeight), Number.parseFloat(size)];
  return letters > 0 && height >= 0 ? `${Number((height / letters).toFixed(2))}×` : "—";
}

function measure(preview: HTMLElement): Measured {
  const rows = Object.entries(probes).flatMap(([key, selector]) => {
    const element = preview.querySelector(selector);
    if (!element) return [];
    const { fontFamily, fontSize, fontWeight, lineHeight, marginTop, marginBottom } = getComputedStyle(element);
    const ratio = ratioOf(fontSize, lineHeight);
    return [
      {
        key,
        font: fontFamily,
        size: fontSize,
        weight: fontWeight,
        lineHeight,
        ratio,
        before: marginTop,
        after: marginBottom,
      },
    ];
  });
  const column = preview.querySelector("[data-chat-column]");
  return { width: Math.round(column?.getBoundingClientRect().width ?? 0), rows };
}

/** What the page makes of each kind of element in the preview, measured anew as soon as that may have changed. */
export function useTypography() {
  const preview = useRef<HTMLDivElement>(null);
  const [measured, setMeasured] = useState<Measured>({ width: 0, rows: [] });
  useLayoutEffect(() => {
    const element = preview.current;
    if (!element) return undefined;
    let frame = 0;
    const look = () => {
      frame = 0;
      const next = measure(element);
      setMeasured((before) => (JSON.stringify(before) === JSON.stringify(next) ? before : next));
    };
    const request = () => (frame ||= requestAnimationFrame(look));
    const sizes = new ResizeObserver(request);
    const changes = new MutationObserver(request);
    sizes.observe(element);
    const all = { attributes: true, childList: true, subtree: true, characterData: true };
    changes.observe(element, all);
    changes.observe(document.head, all);
    changes.observe(document.documentElement, { attributes: true, attributeFilter: ["class", "style"] });
    document.fonts.addEventListener("loadingdone", request);
    window.addEventListener("focus", request);
    request();
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      changes.disconnect();
      document.fonts.removeEventListener("loadingdone", request);
      window.removeEventListener("focus", request);
    };
  }, []);
  return { preview, ...measured };
}
