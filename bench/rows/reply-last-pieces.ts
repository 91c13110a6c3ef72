import { PIECE, quickestPieces } from "../replies/stream.ts";
import type { Row } from "../row.ts";

const average = (times: number[]): number => times.reduce((sum, time) => sum + time, 0) / times.length;

export default {
  name: "Such a reply: one of its last pieces",
  unit: "ms",
  reference: "one at 10 KB",
  goal: { ratio: 1.5 },
  rounds: 3,
  isWarm: true,
  async prepare(scope) {
    const stream = await quickestPieces(scope);
    const middle = 10_000 / PIECE;
    let pieces: number[] = [];
    return {
      ours: async () => average((pieces = await stream()).slice(-60)),
      // Of the same reply.
      reference: () => average(pieces.slice(middle - 30, middle + 30)),
    };
  },
} satisfies Row;
