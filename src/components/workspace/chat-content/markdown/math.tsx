import { useLayoutEffect, useRef } from "react";
import type katex from "katex";
import { laterModule } from "#src/hooks/later-module.ts";
import { stayPlain } from "./stay-plain.ts";

/** Reads and typesets formulas. Most replies have none. */
export const useMathPlugins = laterModule(async () => {
  const [{ default: syntax }, { default: katex }] = await Promise.all([
    import("remark-math"),
    import("katex"),
    import("katex/dist/katex.min.css"),
  ]);
  return { syntax, typeset: katex.render };
}, stayPlain);

const MAX_FORMULA_CHARS = 5000;
const MAX_DEPTH = 200;
/** So few can't say anything that deep, and thousands of them can stand in one text. */
const FEW_CHARS = 40;

function isTooDeep(element: Element): boolean {
  let depth = 0;
  for (let level = [element]; level.length; level = level.flatMap(({ children }) => [...children])) {
    if (++depth > MAX_DEPTH) return true;
  }
  return false;
}

/** The formula as elements, or nothing when it can only be shown as it was written. */
function typesetFormula(typeset: typeof katex.render, source: string, displayMode: boolean): Node[] | undefined {
  if (source.length > MAX_FORMULA_CHARS) return undefined;
  const drawn = document.createElement("span");
  try {
    // Commands that open addresses or load pictures stay off, and no length grows out of the page.
    const safe = { trust: false, maxSize: 20, maxExpand: 300, strict: "ignore" } as const;
    typeset(source, drawn, { ...safe, displayMode, throwOnError: false, errorColor: "inherit" });
  } catch {
    return undefined;
  }
  // The browser itself breaks down over elements that are nested thousands of times.
  if (drawn.querySelector(".katex-error") || (source.length > FEW_CHARS && isTooDeep(drawn))) return undefined;
  return [...drawn.childNodes];
}

/** A formula. It shows as it was written until the typesetter is there, and when that can't read it. */
export function Formula({ source, display }: { source: string; display: boolean }) {
  const place = useRef<HTMLSpanElement>(null);
  const typeset = useMathPlugins()?.typeset;
  const written = display ? `$$${source}$$` : `$${source}$`;
  useLayoutEffect(() => {
    const drawn = typeset && typesetFormula(typeset, source, display);
    place.current?.replaceChildren(...(drawn ?? [written]));
  }, [source, written, display, typeset]);
  // React leaves an element alone that it gave no children.
  return <span ref={place} data-formula={written} className={display ? "math-display" : "math-inline"} />;
}
