import { runWechatAttribution } from "#main/portable-memory/sensor/chat-window/attribute.ts";
import { drawChat, looks, type Said } from "#main/portable-memory/sensor/chat-window/drawn-chat.fixture.ts";
import { type Row, timeOf } from "../row.ts";

const said = Array.from({ length: 9 }, (_, at): Said => ({
  who: at % 2 ? "own" : "other",
  lines: ["Some words of one of them", "that take two lines"],
}));

export default {
  name: "Telling who wrote what in a chat of 1400 × 900",
  unit: "ms",
  reference: "making it grey",
  goal: { ratio: 8 },
  rounds: 25,
  prepare() {
    const { picture, read } = drawChat(1400, looks.light, ["Ann"], said);
    const { rgb, width, height } = picture;
    const grey = () => {
      const gray = new Uint8Array(width * height);
      for (let at = 0, from = 0; at < gray.length; at++, from += 3)
        gray[at] = Math.round(0.299 * rgb[from]! + 0.587 * rgb[from + 1]! + 0.114 * rgb[from + 2]!);
      return gray;
    };
    return { ours: () => timeOf(() => runWechatAttribution(picture, read)), reference: () => timeOf(grey) };
  },
} satisfies Row;
