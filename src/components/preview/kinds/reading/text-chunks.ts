/** How much of a text is laid out at once. */
const TEXT_CHUNK_CHARS = 96_000;
/** How much longer a chunk may get, so that it ends where the cut can't be seen. */
export const HARD_CAP_FACTOR = 2;

/** A construct that runs past a line, so that a cut in it has to close and open it again. */
export type OpenConstruct =
  | { kind: "fence"; opening: string; mark: string; run: number }
  | { kind: "math" }
  | { kind: "html"; opening: string; end: string }
  | { kind: "table"; header: string };

export type ChunkCursor = { offset: number; open?: OpenConstruct | undefined };
export type TextChunk = { text: string; cursor: ChunkCursor };

/** A place at or before the wanted one that doesn't lie within a character. */
export function safeCut(source: string, at: number): number {
  const unit = source.charCodeAt(at);
  return unit >= 0xdc00 && unit <= 0xdfff ? at - 1 : at;
}

/** The next part of a plain text: up to the end of a line, or within one that has no end. */
export function nextTextChunk(source: string, { offset }: ChunkCursor, target = TEXT_CHUNK_CHARS): TextChunk {
  const upTo = (end: number) => ({ text: source.slice(offset, end), cursor: { offset: end } });
  if (source.length - offset <= target) return upTo(source.length);
  const lineEnd = source.indexOf("\n", offset + target) + 1;
  if (lineEnd > 0 && lineEnd - offset <= target * HARD_CAP_FACTOR) return upTo(lineEnd);
  return upTo(Math.max(offset + 1, safeCut(source, offset + target)));
}
