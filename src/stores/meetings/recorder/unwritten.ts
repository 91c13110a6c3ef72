import type { PieceWriter } from "./piece-writer.ts";

/** Whatever is told about the disk stands in one place. */
export const WRITE_NOTICE = "meeting-write";

/** Recordings that are over, and whose last pieces this page still holds because the disk takes nothing. */
const unwritten = new Map<string, PieceWriter>();

/** Its file isn't whole yet, so it mustn't leave this computer. */
export const isUnwritten = (sessionId: string): boolean => unwritten.has(sessionId);

export async function writeOn(sessionId: string, writer: PieceWriter): Promise<void> {
  unwritten.set(sessionId, writer);
  await writer.drained();
  unwritten.delete(sessionId);
}

/** The recording is deleted. Answers whether something of it was still to be written. */
export function forgetUnwritten(sessionId: string): boolean {
  const writer = unwritten.get(sessionId);
  writer?.end();
  return writer !== undefined;
}
