import { useCallback, useEffect, useState } from "react";
import type { WindowedRead } from "./use-windowed-source.ts";
import { type Chunker, CHUNKS_START, mountChunk, nextWindowedChunk } from "./windowed-chunks.ts";

export type ProgressiveView = {
  chunks: readonly string[];
  /** All of the file is there. */
  done: boolean;
  percent: number;
  pending: boolean;
  failure: WindowedRead["failure"];
  loadMore: () => void;
};

/** Shows a file chunk by chunk, each when it is asked for, and reads on when no chunk is left. */
export function useProgressiveChunks(read: WindowedRead, size: number | undefined, next: Chunker): ProgressiveView {
  const { source, hasEnded, pending, failure, readOn } = read;
  const [wanted, setWanted] = useState(1);
  const [{ cut, chunks }, setShown] = useState({ cut: CHUNKS_START, chunks: [] as readonly string[] });
  const windows = source?.windows ?? [];
  const isAtEnd = cut.taken === windows.length && cut.cursor.offset === cut.source.length;
  const done = hasEnded && isAtEnd;

  const isWanted = source !== undefined && !done && chunks.length < wanted;
  const found = isWanted ? nextWindowedChunk(cut, windows, !hasEnded, next) : undefined;
  if (found?.chunk) setShown({ cut: mountChunk(found.state, found.chunk), chunks: [...chunks, found.chunk.text] });
  else if (found && hasEnded) setShown({ cut: found.state, chunks });

  const needsMore = found !== undefined && !found.chunk && !hasEnded && !pending && !failure;
  useEffect(() => {
    if (needsMore) readOn();
  }, [needsMore, readOn]);

  const count = chunks.length;
  const loadMore = useCallback(() => {
    if (failure) readOn();
    setWanted(count + 1);
  }, [failure, readOn, count]);
  return { chunks, done, percent: percentOf(cut, source, size), pending, failure, loadMore };
}

function percentOf(
  { consumed, cursor }: typeof CHUNKS_START,
  source: WindowedRead["source"],
  size: number | undefined,
): number {
  const { windows = [], loadedBytes = 0 } = source ?? {};
  const known = windows.reduce((sum, { length }) => sum + length, 0);
  const whole = Math.max(size ?? 0, loadedBytes);
  const share = known && whole ? ((consumed + cursor.offset) / known) * (loadedBytes / whole) : 0;
  return Math.min(99, Math.floor(share * 100));
}
