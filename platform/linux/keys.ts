import type { Keys } from "../desktop/desktop.ts";
import { KeyboardLayout } from "./keyboard-layout.ts";
import { X_KEY_OFFSET } from "./shortcuts.ts";
import type { XEvent, XServer } from "./x-server.ts";

/** Keys that came later than the first keyboards have other numbers here than elsewhere. */
const LATER_KEYS: Record<number, number> = {
  96: 0x0e1c,
  97: 0x0e1d,
  98: 0x0e35,
  100: 0x0e38,
  102: 0x0e47,
  103: 0xe048,
  104: 0x0e49,
  105: 0xe04b,
  106: 0xe04d,
  107: 0x0e4f,
  108: 0xe050,
  109: 0x0e51,
  110: 0x0e52,
  111: 0x0e53,
  125: 0x0e5b,
  126: 0x0e5c,
};
const [WHEEL_FIRST, WHEEL_LAST] = [4, 7];

/** What is typed in any program, as the devices send it. */
export async function xKeys(server: XServer): Promise<Keys> {
  const input = (await server.extension("xinput")) as unknown as {
    EventMask: Record<"RawKeyPress" | "RawKeyRelease" | "RawButtonPress", number>;
    AllMasterDevices: number;
    XISelectEvents: (window: number, wish: object) => void;
  };
  const layout = await KeyboardLayout.of(server).catch(() => undefined);
  const { RawKeyPress, RawKeyRelease, RawButtonPress } = input.EventMask;
  const select = (mask: number) => input.XISelectEvents(server.root, { deviceId: input.AllMasterDevices, mask });
  return {
    start(hear, failed) {
      let isOver = false;
      server.life.add(() => {
        if (!isOver) failed();
        isOver = true;
      });
      const take = ({ name, detail }: XEvent) => {
        const at = Number(detail);
        const code = LATER_KEYS[at - X_KEY_OFFSET] ?? at - X_KEY_OFFSET;
        if (name === "XIRawKeyPress" || name === "XIRawKeyRelease") layout?.move(at, name === "XIRawKeyPress");
        const text = name === "XIRawKeyPress" ? layout?.letter(at) : undefined;
        if (name === "XIRawKeyPress") hear({ kind: "down", code, ...(text !== undefined && { text }) });
        else if (name === "XIRawKeyRelease") hear({ kind: "up", code });
        else if (name === "XIRawButtonPress") hear({ kind: at >= WHEEL_FIRST && at <= WHEEL_LAST ? "wheel" : "click" });
      };
      /** What was pressed while the keys get other letters. */
      let waiting: XEvent[] = [];
      const takeWaiting = () => {
        const late = waiting;
        waiting = [];
        if (!isOver) late.forEach(take);
      };
      const off = server.on((event) => {
        const isOfKeyboard = layout?.take(event);
        if (layout?.changing && !waiting.length) void layout.changing.then(takeWaiting);
        if (isOfKeyboard) return;
        if (layout?.changing) waiting.push(event);
        else take(event);
      });
      select(RawKeyPress | RawKeyRelease | RawButtonPress);
      return () => {
        isOver = true;
        off();
        select(0);
      };
    },
  };
}
