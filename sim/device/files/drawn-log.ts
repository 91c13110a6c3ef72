import type { Stats } from "node:fs";
import { Readable } from "node:stream";

const LINE = 64;
const PIECE = 1024 * LINE;

/** A log that takes no room on the disk, whatever its length: its lines are written while it is sent. */
export const isDrawnLog = (file: string, { size, blocks }: Stats): boolean =>
  file.endsWith(".log") && size > PIECE && blocks * 512 < size / 100;

const lineAt = (number: number): string =>
  `${String(number).padStart(9, "0")} pump runs, ${20 + (number % 30)} degrees`.padEnd(LINE - 1, ".").concat("\n");

/** These bytes of such a log, both ends included. */
export function drawnLines(start: number, end: number): Readable {
  return Readable.from(
    (function* () {
      for (let at = start; at <= end;) {
        const first = Math.floor(at / LINE);
        const lines = Array.from({ length: PIECE / LINE }, (_, line) => lineAt(first + line)).join("");
        const from = at - first * LINE;
        const piece = Buffer.from(lines).subarray(from, Math.min(PIECE, from + end - at + 1));
        yield piece;
        at += piece.length;
      }
    })(),
  );
}
