import type { PieceWriter } from "./piece-writer.ts";

/** Recordings that are over, and whose last pieces this page still holds because the disk takes nothing. */
const unwritten = new Map<string, PieceWriter>();

/** Its file isn't whole yet, so it mustn't leave this computer. */
export const isUnwritten = (sessionId: string): boolean => unwritten.has(sessionId);

export async function writeOn(sessionId: string, writer: PieceWriter): Promise<void> {
  unwritten.set(sessionId, writer);
  await writer.drained();
  unwritten.delete(sessionId);
}

/** The recording is deleted. */
export const forgetUnwritten = (sessionId: string): void => unwritten.get(sessionId)?.end();
