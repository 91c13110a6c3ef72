import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { ReactNode } from "react";
import "#src/styles.css";
import { messages } from "./messages.tsx";

/** Lets the benchmark open a list, again and again. Answers after how many milliseconds its last row stands at the end. */
export function serveList(list: () => ReactNode): void {
  const element = document.getElementById("root")!;
  Object.assign(element.style, { display: "flex", flexDirection: "column", height: "100vh", width: "900px" });
  const isAtEnd = () => {
    const last = document.getElementById(`row-${messages.at(-1)?.id}`)?.getBoundingClientRect();
    return last !== undefined && last.bottom > innerHeight - 40 && last.bottom <= innerHeight + 2;
  };
  const openList = async (): Promise<number> => {
    const root = createRoot(element);
    const begun = performance.now();
    flushSync(() => root.render(list()));
    while (!isAtEnd()) await new Promise(requestAnimationFrame);
    const time = performance.now() - begun;
    await new Promise(requestAnimationFrame);
    flushSync(() => root.unmount());
    return time;
  };
  Object.assign(globalThis, { openList, showList: () => flushSync(() => createRoot(element).render(list())) });
}
