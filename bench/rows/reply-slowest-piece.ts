import { openBrowser } from "../browser.ts";
import { quickestPieces, serveReplies } from "../replies/stream.ts";
import type { Row } from "../row.ts";

export default {
  name: "Such a reply: the slowest of a hundred pieces",
  unit: "ms",
  goal: { value: 16 },
  rounds: 3,
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const pieces = quickestPieces(browser, await serveReplies(scope, "replies/ours.tsx"));
    return {
      ours: async () => {
        const times = (await pieces()).toSorted((one, other) => one - other);
        return times[Math.ceil(times.length * 0.99) - 1] ?? Number.NaN;
      },
    };
  },
} satisfies Row;
