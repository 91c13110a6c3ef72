import { countText, hostTexts } from "#shared/host-texts/host-texts.ts";
import type { Host } from "../host.ts";

type Moving = {
  count: () => number;
  /** Answers how they go on. */
  pause: () => Promise<() => void>;
};

/** Lets the user end the application, who is asked while files are moving. The result answers whether it ends. */
export function askBeforeQuit({ shell, main, quit, tray }: Host, moving: Moving): () => Promise<boolean> {
  async function end(): Promise<boolean> {
    let goOn: (() => void) | undefined;
    const running = moving.count();
    if (running > 0) {
      const texts = hostTexts(tray.locale).transfers;
      const chosen = await shell.dialogs.message({
        kind: "warning",
        title: texts.quit,
        message: countText(texts, "stillMoving", running, tray.locale),
        buttons: [texts.quitCancel, texts.quitConfirm],
        preferred: 0,
        cancel: 0,
        parent: main.current?.closed ? undefined : main.current,
      });
      if (chosen !== 1) return false;
      goOn = await moving.pause();
    }
    const ends = await quit.ask();
    if (ends) return true;
    goOn?.();
    // The page that wants to stay says why.
    main.focus();
    return false;
  }

  // Its windows are gone by now, so the question stands alone.
  shell.on("browser-quit", (quit) => {
    if (moving.count() === 0) return;
    quit.refuse();
    // The browser begins anew once everybody was asked.
    queueMicrotask(() => void endOrComeBack());
  });
  async function endOrComeBack(): Promise<void> {
    if (!(await end()) && !main.current) main.focus();
  }
  return end;
}
