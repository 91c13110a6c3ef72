import { MARKDOWN_CHUNK_CHARS, MARKDOWN_FIRST_CHUNK_CHARS, nextMarkdownChunk } from "./markdown-chunks.ts";
import { type ChunkCursor, nextTextChunk, type TextChunk } from "./text-chunks.ts";

/** How far a document that is read in windows has been cut into chunks. */
export type WindowedChunkState = {
  /** How many windows have come into the source. */
  taken: number;
  /** The newest of them, and where it begins in the source. */
  window: string;
  windowAt: number;
  /** What is left of the windows before, followed by the newest. */
  source: string;
  /** How much of the document lies before the source. */
  consumed: number;
  cursor: ChunkCursor;
};

export const CHUNKS_START: WindowedChunkState = {
  taken: 0,
  window: "",
  windowAt: 0,
  source: "",
  consumed: 0,
  cursor: { offset: 0 },
};

export type Chunker = (source: string, cursor: ChunkCursor, first: boolean) => TextChunk;
export const nextText: Chunker = (source, cursor) => nextTextChunk(source, cursor);
/** Only what begins the document is small, not what begins a window. */
export const nextMarkdown: Chunker = (source, cursor, first) =>
  nextMarkdownChunk(source, cursor, first ? MARKDOWN_FIRST_CHUNK_CHARS : MARKDOWN_CHUNK_CHARS);

export function takeWindow(state: WindowedChunkState, windows: readonly string[]): WindowedChunkState {
  const window = windows[state.taken] ?? "";
  const tail = state.source.slice(state.cursor.offset);
  return {
    taken: state.taken + 1,
    window,
    windowAt: tail.length,
    source: tail ? tail + window : window,
    consumed: state.consumed + state.cursor.offset,
    cursor: { ...state.cursor, offset: 0 },
  };
}

/** The next chunk, and the state that it was cut from. Without a chunk, the next window has to be read first. */
export function nextWindowedChunk(
  state: WindowedChunkState,
  windows: readonly string[],
  more: boolean,
  next: Chunker,
): { state: WindowedChunkState; chunk?: TextChunk } {
  for (let now = state; ; now = takeWindow(now, windows)) {
    const isWaiting = now.taken < windows.length;
    if (now.cursor.offset < now.source.length) {
      const chunk = next(now.source, now.cursor, now.consumed + now.cursor.offset === 0);
      // What ends with the text read so far may end within a line or a block.
      if (chunk.cursor.offset < now.source.length || (!isWaiting && !more)) return { state: now, chunk };
    }
    if (!isWaiting) return { state: now };
  }
}

/** Lets go of what was joined, once the chunks have passed the seam. */
export function mountChunk(state: WindowedChunkState, { cursor }: TextChunk): WindowedChunkState {
  const { windowAt, window, consumed } = state;
  if (windowAt === 0 || cursor.offset < windowAt) return { ...state, cursor };
  return {
    ...state,
    source: window,
    windowAt: 0,
    consumed: consumed + windowAt,
    cursor: { ...cursor, offset: cursor.offset - windowAt },
  };
}
