import type { FileWindowReport, LocalServerClient } from "#src/services/local-server/index.ts";

/** How much of a file is read at once. */
export const PREVIEW_WINDOW_BYTES = 512 * 1024;
const LEAST_MS = 30_000;
const MOST_MS = 120_000;

export type TextWindow = {
  text: string;
  /** The file has been read to its end. */
  complete: boolean;
  /** The device gives only the beginning of this file. */
  truncated: boolean;
  /** Where in the file the next window begins. */
  loadedBytes: number;
};

/** The file isn't the one that was read so far. */
export class FileChangedError extends Error {
  override name = "FileChangedError";
}

/** A slow disk needs longer to find the end of a large file. */
const windowReadOptions = (size = 0) => ({
  timeoutMs: Math.min(MOST_MS, LEAST_MS + Math.floor(size / 1024 ** 2) * 20),
});

export type WindowedTextReader = ReturnType<typeof createWindowedTextReader>;

/** Reads a file of any length from its beginning, a window at a time, and never two versions of it. */
export function createWindowedTextReader(
  client: Pick<LocalServerClient, "getFileContent">,
  path: string,
  size?: number,
  windowBytes = PREVIEW_WINDOW_BYTES,
) {
  let offset = 0;
  let done = false;
  let version: string | undefined;
  return {
    get done() {
      return done;
    },
    async next(signal: AbortSignal): Promise<TextWindow> {
      signal.throwIfAborted();
      if (done) return { text: "", complete: true, truncated: false, loadedBytes: offset };
      let report: FileWindowReport | undefined;
      const text = await client.getFileContent(path, {
        ...windowReadOptions(size),
        range: { offset, length: windowBytes },
        signal,
        onRange: (given) => (report = given),
      });
      signal.throwIfAborted();
      if (!report) {
        done = true;
        return { text, complete: true, truncated: false, loadedBytes: Math.max(offset, size ?? 0) };
      }
      if (version && report.version && report.version !== version) throw new FileChangedError(path);
      version ??= report.version;
      offset = report.nextOffset;
      const truncated = report.rangeIgnored && !report.complete;
      done = report.complete || truncated;
      return { text, complete: report.complete, truncated, loadedBytes: offset };
    },
  };
}
