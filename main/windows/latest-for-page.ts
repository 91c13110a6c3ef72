import type { ShellWindow } from "#platform/shell.ts";
import type { MainWindow } from "./main-window.ts";

/**
 * Brings the main window forward and gives its page something to show. A page that is still loading gets it when it
 * can listen, and then only the latest.
 */
export function latestForPage<Value>(
  main: Pick<MainWindow, "current" | "focus">,
  send: (value: Value, window: ShellWindow) => void,
): (value: Value) => void {
  const waiting = new WeakMap<ShellWindow, Value>();

  return (value) => {
    main.focus();
    const window = main.current;
    if (!window || window.closed) return;
    if (window.page && !window.loading) {
      waiting.delete(window);
      send(value, window);
      return;
    }
    const isAwaited = waiting.has(window);
    waiting.set(window, value);
    if (isAwaited) return;
    const end = window.on("loaded", () => {
      end();
      const latest = waiting.get(window);
      waiting.delete(window);
      if (latest !== undefined && window === main.current && !window.closed) send(latest, window);
    });
  };
}
