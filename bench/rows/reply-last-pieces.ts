import { openBrowser } from "../browser.ts";
import { PIECE, quickestPieces, serveReplies } from "../replies/stream.ts";
import type { Row } from "../row.ts";

const average = (times: number[]): number => times.reduce((sum, time) => sum + time, 0) / times.length;

export default {
  name: "Such a reply: one of its last pieces",
  unit: "ms",
  reference: "one at 10 KB",
  goal: { ratio: 1.5 },
  rounds: 3,
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const pieces = quickestPieces(browser, await serveReplies(scope, "replies/ours.tsx"));
    const middle = 10_000 / PIECE;
    return {
      ours: async () => average((await pieces()).slice(-60)),
      reference: async () => average((await pieces()).slice(middle - 30, middle + 30)),
    };
  },
} satisfies Row;
