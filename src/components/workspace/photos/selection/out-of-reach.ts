import { useLayoutEffect, useRef, useState } from "react";
import { Listeners } from "#shared/listeners.ts";

type Press = { x: number; y: number };
/** Where the pointer was pressed last. What comes because of a press has to know of it. */
let lastPress: Press | undefined;
const presses = new Listeners<[press: Press, target: EventTarget | null]>();
globalThis.window?.addEventListener(
  "pointerdown",
  ({ clientX: x, clientY: y, target }) => {
    lastPress = { x, y };
    presses.tell(lastPress, target);
  },
  { capture: true },
);

const AWAY = 28;

/**
 * Keeps something that floats over the lower end of a list away from where somebody has just pressed, or the second press
 * of a double click would hit it. Answers how far it has to stand above its place.
 */
export function useOutOfReach<Floating extends HTMLElement>() {
  const floating = useRef<Floating>(null);
  const [lift, setLift] = useState(0);
  useLayoutEffect(() => {
    let now = 0;
    const settle = ({ x, y }: Press, target: EventTarget | null) => {
      const element = floating.current;
      if (!element || (target instanceof Node && element.contains(target))) return;
      const { left, right, top, bottom } = element.getBoundingClientRect();
      const isBeneath = x > left - AWAY && x < right + AWAY && y > top + now - AWAY / 2 && y < bottom + now + AWAY / 2;
      now = isBeneath ? bottom + now - y + AWAY : 0;
      setLift(now);
    };
    if (lastPress) settle(lastPress, null);
    return presses.add(settle);
  }, []);
  return { floating, lift };
}
