import { Listeners } from "#shared/listeners.ts";
import { withinTime } from "#shared/within-time.ts";
import type { Focus, WindowTexts } from "../desktop/desktop.ts";
import { thingOf } from "../desktop/thing.ts";
import type { Looking, Spot } from "./looking.ts";
import type { MessageLoop } from "./message-loop.ts";
import { threadOf } from "./window-calls.ts";

const PATIENCE = 8000;

/** What other programs tell those who can't see the screen. */
export function systemTexts(loop: MessageLoop, looking: Looking): WindowTexts {
  const listeners = new Listeners<[focus: Focus | undefined]>();
  const inTime = <T>(asked: Promise<T>) => withinTime(PATIENCE, asked, () => new Error("the program doesn't answer"));
  const focusOf = async (window: number, spot?: Spot): Promise<Focus | undefined> => {
    const found = await inTime(looking.ask("focus", window, ...(spot ? [spot] : []))).catch(() => undefined);
    return found && { ...found, pid: threadOf(spot?.window ?? window).pid };
  };
  const tellFocus = async (found: Promise<Focus | undefined>, isLast: () => boolean) => {
    const focus = await found;
    if (!focus) return;
    if (isLast()) listeners.tell(focus);
    // Keys may have gone there before the program told of it.
    else if (focus.secure) listeners.tell({ ...focus, isLeft: true });
  };
  let asked = 0;
  loop.on("focus", (window, object, child) => {
    if (!listeners.size) return;
    const own = ++asked;
    listeners.tell(undefined);
    void tellFocus(focusOf(window, { window, object, child }), () => own === asked);
  });
  return {
    onFocus: listeners.add,
    focus: ({ id }) => focusOf(id),
    written: ({ id }) => inTime(looking.ask("written", id)),
    read: ({ id, title }, most) => inTime(looking.ask("read", id, title, most)),
    elements: ({ id }, most) => inTime(looking.ask("elements", id, most)),
    async thing({ id }, at) {
      const { layers, said } = await inTime(looking.ask("thing", id, ...(at ? [at] : [])));
      return thingOf(layers, (layer) => said[layer] ?? "");
    },
    press: (element) => inTime(looking.ask("press", element)),
    choose: ({ id }, names) => inTime(looking.ask("choose", id, names)),
  };
}
