import { expect, test } from "vitest";
import { PieceWriter, type WriteTrouble } from "./piece-writer.ts";

/** A disk that takes nothing for a while. */
function disk() {
  const state = { isFull: true, written: "" };
  const told: WriteTrouble[] = [];
  const write = async (piece: Uint8Array) => {
    if (state.isFull) throw new Error("ENOSPC: no space left on device, write");
    state.written += new TextDecoder().decode(piece);
  };
  return { state, told, writer: new PieceWriter(write, (trouble) => told.push(trouble)) };
}

test("what a full disk refuses is written once there is room, also long after the end", async () => {
  const { state, told, writer } = disk();
  for (const piece of ["a", "b", "c"]) writer.add(new Blob([piece]));
  expect(await writer.drained(10)).toBe(false);
  const whole = writer.drained();
  state.isFull = false;
  expect(await whole).toBe(true);
  expect(state.written).toBe("abc");
  expect(told.map(({ trouble }) => trouble === undefined)).toEqual([false, true]);
});

test("nobody waits for what was let go", async () => {
  const { writer } = disk();
  writer.add(new Blob(["a"]));
  const whole = writer.drained();
  writer.end();
  expect(await whole).toBe(false);
});
