import { xClipboard } from "../linux/clipboard.ts";
import { xInput } from "../linux/input.ts";
import { xKeys } from "../linux/keys.ts";
import { XWindows } from "../linux/other-windows.ts";
import { xPictures } from "../linux/pictures.ts";
import { XShortcuts } from "../linux/shortcuts.ts";
import { windowTexts } from "../linux/window-texts.ts";
import { XServer } from "../linux/x-server.ts";
import type { Log } from "../shell.ts";
import type { Desktop } from "./desktop.ts";

const METHOD_KNOWN_FOR = 10_000;

/** Under Wayland programs see nothing of each other, and there is no other way to any of this. */
export async function linuxDesktop(log: Log): Promise<Desktop> {
  const absent =
    (what: string) =>
    (error: unknown): undefined => {
      log("info", `[desktop] ${what} can't be had here`, error);
    };
  const server = XServer.isThere ? await XServer.connect().catch(absent("other programs")) : undefined;
  if (!server) return { end: () => {} };
  let hasEnded = false;
  /** Asking programs for each key is only worth it where the keys don't say themselves what they write. */
  let method = { at: -Infinity, isThere: Promise.resolve(false) };
  const hasInputMethod = () => {
    if (performance.now() - method.at > METHOD_KNOWN_FOR) {
      const servers = server.property(server.root, "XIM_SERVERS").then((found) => found.length > 0);
      method = { at: performance.now(), isThere: servers.catch(() => false) };
    }
    return method.isThere;
  };
  const [keys, clipboard, input, saver, texts] = await Promise.all([
    xKeys(server).catch(absent("what is typed")),
    xClipboard(server).catch(absent("the clipboard")),
    xInput(server).catch(absent("mouse and keyboard")),
    server.extension("screen-saver").catch(absent("the last input")),
    windowTexts(() => {
      if (!hasEnded) log("warning", "[desktop] the texts of other programs can't be had any more");
    }).catch(absent("what other programs show")),
  ]);
  return {
    windows: new XWindows(server),
    pictures: xPictures(server),
    shortcuts: new XShortcuts(log),
    ...(keys && { keys }),
    ...(clipboard && { clipboard }),
    ...(input && { input }),
    ...(texts && {
      texts: {
        ...texts,
        written: async (window) => ((await hasInputMethod()) ? texts.written(window) : undefined),
      },
    }),
    ...(saver && {
      lastInput: () =>
        new Promise((resolve) => {
          saver["QueryInfo"]?.(server.root, (error: unknown, info?: { idle: number }) => {
            resolve(error ? undefined : info?.idle);
          });
        }),
    }),
    end: () => {
      hasEnded = true;
      texts?.end();
      server.end();
    },
  };
}
