import type { DriverDesktop } from "../desktop/driver-desktop.ts";
import { xClipboard } from "./clipboard.ts";
import { xInput } from "./input.ts";
import { guardInput, onRawInput } from "./input-guard.ts";
import { XWindows } from "./other-windows.ts";
import { xPictures } from "./pictures.ts";
import { windowTexts } from "./window-texts.ts";
import { XServer } from "./x-server.ts";

export async function linuxDriverDesktop(): Promise<DriverDesktop | undefined> {
  if (!XServer.isThere) return undefined;
  const server = await XServer.connect();
  const hand = await guardInput(server);
  return {
    windows: new XWindows(server),
    pictures: xPictures(server),
    input: await xInput(server, hand),
    texts: () => windowTexts().catch(() => undefined),
    clipboard: () => xClipboard(server),
    hand,
    watch: (touched) => onRawInput(server, ({ time }) => touched(time)),
    settle: hand.settle,
    onLost: (listener) => server.life.add(listener),
    end: () => server.end(),
  };
}
